import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLogger } from '../system/logger.ts'
import type { MeetingModel } from './transcript-condenser.ts'

const log = getLogger('MeetingModeService')

/** The longest request, 8,000 characters of Korean and its rules, with the longest answer. */
export const MEETING_CONTEXT_TOKENS = 12_288

export const meetingLlm: MeetingModel = {
  generate: (text, options) =>
    getLlmGateway().generate(
      text,
      { ...options, contextTokens: MEETING_CONTEXT_TOKENS },
      {
        onFallback: (reason) => log.warn(`Meeting LLM fallback: ${reason}`),
      },
    ),
}
