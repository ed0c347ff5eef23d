import { getLlmGateway } from '../language/llm-gateway.ts'
import { type CategoryLogger, getLogger } from '../system/logger.ts'
import type { MeetingModel } from './transcript-condenser.ts'

/** The longest request, 8,000 characters of Korean and its rules, with the longest answer. */
export const MEETING_CONTEXT_TOKENS = 12_288

/** The user's model, with room for a piece of a meeting. */
export function createMeetingModel(log: CategoryLogger, fallback: string): MeetingModel {
  return {
    generate: (text, options) =>
      getLlmGateway().generate(
        text,
        { ...options, contextTokens: MEETING_CONTEXT_TOKENS },
        { onFallback: (reason) => log.warn(`${fallback}: ${reason}`) },
      ),
  }
}

export const meetingLlm = createMeetingModel(getLogger('MeetingModeService'), 'Meeting LLM fallback')
