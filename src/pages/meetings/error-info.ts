import { presentError, type Recovery } from '../../shared/errors/error-presentation.ts'
import { explainError } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import type { Translate } from '../../shared/texts/text-key.ts'

export interface MeetingFailure {
  context: 'meetingStart' | 'meetingProcessing'
  error: Failure
}

interface MeetingErrorInfo {
  category: string
  title: string
  code: number | string
  message: string
  /** Empty where the message says it. */
  reason: string
  suggestion: string
  recoveries: readonly Recovery[]
}

interface Copy {
  texts: 'collision' | 'stt' | 'audio' | 'processing' | 'general'
  fallbackCode: string
}

const COPIES: Record<string, Copy | undefined> = {
  collision: { texts: 'collision', fallbackCode: 'SESSION_COLLISION' },
  stt: { texts: 'stt', fallbackCode: 'STT_UNAVAILABLE' },
  sttModelMissing: { texts: 'stt', fallbackCode: 'STT_UNAVAILABLE' },
  sttEngine: { texts: 'stt', fallbackCode: 'STT_UNAVAILABLE' },
  audio: { texts: 'audio', fallbackCode: 'MIC_CAPTURE_FAILED' },
  processing: { texts: 'processing', fallbackCode: 'MEETING_PROCESSING_FAILED' },
}
const GENERAL_COPY: Copy = { texts: 'general', fallbackCode: 'MEETING_START_ERROR' }

export function buildMeetingErrorInfo({ context, error }: MeetingFailure, t: Translate): MeetingErrorInfo {
  const { category, recoveries } = presentError({ context, code: error.code })
  const { texts, fallbackCode } = COPIES[category] ?? GENERAL_COPY
  const text = (part: 'title' | 'message' | 'reason' | 'suggestion') => t(`meetings.error.${texts}.${part}`)
  const own = error.reason && explainError(error, t)
  return {
    category,
    title: text('title'),
    code: error.code ?? fallbackCode,
    message: own?.whatHappened ?? text('message'),
    // What the kind supposes is wrong where the cause is known.
    reason: own ? '' : text('reason'),
    suggestion: own?.whatNext || text('suggestion'),
    recoveries,
  }
}

export function forceRestartLabel(category: string, t: Translate): string {
  return t(category === 'collision' ? 'meetings.error.forceStart' : 'meetings.error.forceRetry')
}
