import type { Reason } from '../../shared/errors.ts'
import { getBuiltinInstructionDefaultPrompt, promptForText } from '../../shared/instructions/builtin-instructions.ts'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import {
  composeInstructionPipelinePrompt,
  parseActiveInstructionIds,
} from '../../shared/instructions/instruction-template.ts'
import type { LlmAction } from '../../shared/language/types.ts'
import { getChainService } from '../instructions/chain-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { buildInstructionInvocation, requestPrompt, resolveTargetLanguage } from '../language/prompts.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationLanguage } from './dictation-ports.ts'
import { actionForHotkey, resolveZaredLlmRoute } from './dictation-route.ts'

const log = getLogger('ZaredModeService')

/** How the settings route a dictation, and the model work behind each route. */
export const dictationLanguage: DictationLanguage = {
  resolveRoute(actionId, overrideInstructionId) {
    const backend = configGet('llmBackend')
    return resolveZaredLlmRoute({
      backend,
      overrideInstructionId,
      defaultAction: actionForHotkey(configGet('defaultLLMAction'), actionId),
      activeChainId: configGet('activeChainId') || null,
      activeInstructionId: configGet('activeInstructionId') || null,
      localLlmAvailable: backend !== 'local' || getLocalLLMService().isAvailable(),
    })
  },

  isPolishing(route) {
    if (route.kind === 'instruction') return isPolishing(findInstructions(route.instructionId))
    return route.kind === 'action' && !['translate', 'summarize', 'expand'].includes(route.action)
  },

  async process(route, input, signal) {
    const options = { signal, onFallback: announceFallback }
    if (route.kind === 'request') {
      return getLlmGateway().processText(input, 'custom', undefined, requestPrompt(route.request), options)
    }
    if (route.kind === 'chain') return (await getChainService().execute(route.chainId, input)).finalText
    if (route.kind === 'instruction') return runInstructions(route.instructionId, input, signal)
    const targetLanguage = route.action === 'translate' ? resolveTargetLanguage(null, input) : undefined
    log.info(
      `Processing with LLM (action: ${route.action}${targetLanguage ? `, targetLanguage: ${targetLanguage}` : ''})`,
    )
    // The settings may hold an action that has no prompt of its own; the gateway then refines.
    const limit = this.isPolishing(route) && { timeoutMs: patienceFor(input) }
    return getLlmGateway().processText(input, route.action as LlmAction, targetLanguage, undefined, {
      ...options,
      ...limit,
    })
  },
}

/** After that the words are inserted as said: a text that comes minutes later helps nobody. */
function patienceFor(text: string): number {
  return 30_000 + text.length * 100
}

/** Tells the page that this text was not made in the cloud. */
function announceFallback(message: string, reason?: Reason): void {
  safeSendToRenderer('llm:premium:fallback', { message, reason })
}

/** One instruction, or several as the steps of one prompt. */
function runInstructions(instructionIds: string | null, input: string, signal: AbortSignal): Promise<string> {
  const options = { signal, onFallback: announceFallback }
  const instructions = findInstructions(instructionIds)
  if (instructionIds && instructions.length === 0) {
    log.warn(`Custom instruction not found: ${instructionIds} — processing without an instruction`)
  }
  if (isPolishing(instructions)) {
    const timeoutMs = patienceFor(input)
    return getLlmGateway().processText(input, 'refine', undefined, undefined, { ...options, timeoutMs })
  }
  log.info(`Using ${instructions.length} custom instruction(s)`)
  const prompt = composeInstructionPipelinePrompt(
    instructions.map((instruction) => ({
      ...instruction,
      prompt: promptForText(instruction, input, configGet('language')),
    })),
  )
  const { text, systemPrompt } = buildInstructionInvocation(prompt, input, resolveTargetLanguage(null, input))
  return getLlmGateway().processText(text, 'custom', undefined, systemPrompt, options)
}

function findInstructions(instructionIds: string | null): CustomInstruction[] {
  const library = getCustomInstructionService()
  return parseActiveInstructionIds(instructionIds).flatMap((id) => library.getById(id) ?? [])
}

/** Without an instruction, and with the preset that says the same, a text is polished. */
function isPolishing([first, ...others]: readonly CustomInstruction[]): boolean {
  if (!first) return true
  return (
    others.length === 0 && first.id === CLEAN_SPEECH && first.prompt === getBuiltinInstructionDefaultPrompt(first.id)
  )
}

const CLEAN_SPEECH = 'builtin-clean-speech'
