import type { Translate } from '../../shared/texts/text-key.ts'
import { presentError, type Recovery } from '../errors/error-presentation.ts'

export interface MeetingFailure {
  context: 'meetingStart' | 'meetingProcessing'
  code?: number | string | null
  message?: string
}

export interface MeetingErrorInfo {
  category: string
  title: string
  code: number | string
  message: string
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

export function buildMeetingErrorInfo(failure: MeetingFailure, t: Translate = (key) => key): MeetingErrorInfo {
  const { category, recoveries } = presentError(failure)
  const { texts, fallbackCode } = COPIES[category] ?? GENERAL_COPY
  const text = (part: 'title' | 'message' | 'reason' | 'suggestion') => t(`meetings.error.${texts}.${part}`)
  return {
    category,
    title: text('title'),
    code: failure.code ?? fallbackCode,
    message: failure.message || text('message'),
    reason: text('reason'),
    suggestion: text('suggestion'),
    recoveries,
  }
}

export function forceRestartLabel(category: string, t: Translate): string {
  return t(category === 'collision' ? 'meetings.error.forceStart' : 'meetings.error.forceRetry')
}

/** The main process words its failures in Korean: who reads another language gets the sentence for their kind. */
export function readableMessage(message: string | null | undefined, locale: string): string {
  return message && (locale === 'ko' || !/[가-힣]/.test(message)) ? message : ''
}
