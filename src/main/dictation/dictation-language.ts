import { ErrorCode, type Reason, VyraError } from '../../shared/errors.ts'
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
import { steadyNow } from '../system/steady-clock.ts'
import type { DictationLanguage } from './dictation-ports.ts'
import { actionForHotkey, type ModelRoute, resolveZaredLlmRoute } from './dictation-route.ts'

/** An online server that was silent gets only so long for a while, or each dictation would wait for it anew. */
const [PATIENCE_WITH_SILENT_MS, MISTRUST_MS] = [5000, 300_000]
let silentUntil = 0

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
    const limit = this.isPolishing(route) && { timeoutMs: patienceFor(input) }
    try {
      const answer = await getLlmGateway().generate(text, task, { signal, onFallback: announceFallback, ...limit })
      silentUntil = 0
      return answer.text
    } catch (thrown) {
      // Of the local one it is known whether it answers.
      const isSilent = thrown instanceof VyraError && thrown.code === ErrorCode.LLMProcessingTimeout
      if (limit && isSilent && configGet('llmBackend') !== 'local') silentUntil = steadyNow() + MISTRUST_MS
      throw thrown
    }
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

/** After so long a silence the words are inserted as said: a text that comes minutes later helps nobody. */
function patienceFor(text: string): number {
  return steadyNow() < silentUntil ? PATIENCE_WITH_SILENT_MS : 30_000 + text.length * 100
}

/** Tells the page that this text was not made in the cloud. */
function announceFallback(message: string, reason?: Reason): void {
  safeSendToRenderer('llm:premium:fallback', { message, reason })
}

function findInstructions(instructionIds: string | null): CustomInstruction[] {
  const library = getCustomInstructionService()
  return parseActiveInstructionIds(instructionIds).flatMap((id) => library.getById(id) ?? [])
}
