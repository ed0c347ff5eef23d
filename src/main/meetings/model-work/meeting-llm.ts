import { getLlmGateway } from '../../language/llm-gateway.ts'
import { type CategoryLogger, getLogger } from '../../system/logger.ts'
import type { MeetingModel } from './transcript-condenser.ts'

/** A processor alone may read a long transcript for minutes before it writes the first word. */
export const PATIENCE_MS = 15 * 60_000

/** The user's model. Whoever types or talks meanwhile goes first. */
export function createMeetingModel(log: CategoryLogger, fallback: string): MeetingModel {
  return {
    generate: (text, options) =>
      getLlmGateway().generate(
        text,
        { ...options, isBackground: true, timeoutMs: PATIENCE_MS },
        { onFallback: (reason) => log.warn(`${fallback}: ${reason}`) },
      ),
  }
}

export const meetingLlm = createMeetingModel(getLogger('MeetingModeService'), 'Meeting LLM fallback')
