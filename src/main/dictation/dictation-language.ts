import type { Reason } from '../../shared/errors.ts'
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
import { buildInstructionInvocation, resolveTargetLanguage } from '../language/prompts.ts'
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

  async process(route, input, signal) {
    if (route.kind === 'chain') return (await getChainService().execute(route.chainId, input)).finalText
    if (route.kind === 'instruction') return runInstructions(route.instructionId, input, signal)
    const targetLanguage = route.action === 'translate' ? resolveTargetLanguage() : undefined
    log.info(
      `Processing with LLM (action: ${route.action}${targetLanguage ? `, targetLanguage: ${targetLanguage}` : ''})`,
    )
    // The settings may hold an action that has no prompt of its own; the gateway then refines.
    return getLlmGateway().processText(input, route.action as LlmAction, targetLanguage, undefined, {
      signal,
      onFallback: announceFallback,
    })
  },
}

/** Tells the page that this text was not made in the cloud. */
function announceFallback(message: string, reason?: Reason): void {
  safeSendToRenderer('llm:premium:fallback', { message, reason })
}

/** One instruction, or several as the steps of one prompt. */
function runInstructions(instructionIds: string | null, input: string, signal: AbortSignal): Promise<string> {
  const library = getCustomInstructionService()
  const instructions = parseActiveInstructionIds(instructionIds).flatMap((id) => library.getById(id) ?? [])
  if (instructions.length === 0) {
    if (instructionIds) {
      log.warn(`Custom instruction not found: ${instructionIds} — processing without an instruction`)
    }
    return getLlmGateway().processText(input, 'custom', undefined, undefined, { signal, onFallback: announceFallback })
  }
  log.info(`Using ${instructions.length} custom instruction(s)`)
  const prompt = composeInstructionPipelinePrompt(instructions)
  const { text, systemPrompt } = buildInstructionInvocation(prompt, input, resolveTargetLanguage())
  return getLlmGateway().processText(text, 'custom', undefined, systemPrompt, { signal, onFallback: announceFallback })
}
