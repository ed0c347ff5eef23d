import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { type CategoryLogger, getLogger } from '../system/logger.ts'
import type { MeetingModel } from './transcript-condenser.ts'

/** The user's model. Whoever types or talks meanwhile goes first. */
export function createMeetingModel(log: CategoryLogger, fallback: string): MeetingModel {
  return {
    async generate(text, options) {
      const answer = await getLlmGateway().generate(
        text,
        { ...options, isBackground: true },
        { onFallback: (reason) => log.warn(`${fallback}: ${reason}`) },
      )
      // Else an empty summary would take the place of the button that makes one.
      if (!answer.text.trim()) throw new VyraError(ErrorCode.LLMProcessingFailed, 'The model answered nothing')
      return answer
    },
  }
}

export const meetingLlm = createMeetingModel(getLogger('MeetingModeService'), 'Meeting LLM fallback')
