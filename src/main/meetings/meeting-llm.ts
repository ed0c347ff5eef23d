import { getLlmGateway } from '../language/llm-gateway.ts'
import { getLogger } from '../system/logger.ts'
import type { MeetingModel } from './transcript-condenser.ts'

const log = getLogger('MeetingModeService')

export const meetingLlm: MeetingModel = {
  generate: (text, options) =>
    getLlmGateway().generate(text, options, {
      onFallback: (reason) => log.warn(`Meeting LLM fallback: ${reason}`),
    }),
}
