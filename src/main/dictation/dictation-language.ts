import type { Reason } from '../../shared/errors.ts'
import { isPolishing } from '../../shared/instructions/builtin-instructions.ts'
import type { CustomInstruction } from '../../shared/instructions/instruction-policy.ts'
import { parseActiveInstructionIds } from '../../shared/instructions/instruction-template.ts'
import { getChainService } from '../instructions/chain-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { commandTask, requestTask, resolveTargetLanguage, textTask } from '../language/prompts.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationLanguage } from './dictation-ports.ts'
import { actionForHotkey, type ModelRoute, resolveZaredLlmRoute } from './dictation-route.ts'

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

  async process(route, input, signal, heard, ownWords = input) {
    if (route.kind === 'chain')
      return (await getChainService().execute(route.chainId, input, heard, ownWords)).finalText
    const { text, task } = taskOf(route, input, heard, ownWords)
    // After so long a silence the words are inserted as said: a text that comes minutes later helps nobody.
    const limit = this.isPolishing(route) && { timeoutMs: 30_000 + input.length * 100 }
    return (await getLlmGateway().generate(text, task, { signal, onFallback: announceFallback, ...limit })).text
  },
}

function taskOf(
  route: Exclude<ModelRoute, { kind: 'chain' }>,
  input: string,
  heard: string | undefined,
  ownWords: string,
) {
  if (route.kind === 'request') return { text: input, task: requestTask(route.request, input) }
  const target = resolveTargetLanguage(null, ownWords, heard)
  // The settings may hold an action that has no prompt of its own; the text is then polished.
  if (route.kind === 'action') return { text: input, task: textTask(input, route.action, target) }
  const instructions = findInstructions(route.instructionId)
  if (route.instructionId && instructions.length === 0) {
    log.warn(`Custom instruction not found: ${route.instructionId} — processing without an instruction`)
  }
  log.info(`Using ${instructions.length} custom instruction(s)`)
  return commandTask(instructions, input, target, ownWords)
}

/** Tells the page that this text was not made in the cloud. */
function announceFallback(message: string, reason?: Reason): void {
  safeSendToRenderer('llm:premium:fallback', { message, reason })
}

function findInstructions(instructionIds: string | null): CustomInstruction[] {
  const library = getCustomInstructionService()
  return parseActiveInstructionIds(instructionIds).flatMap((id) => library.getById(id) ?? [])
}
