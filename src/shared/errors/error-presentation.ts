import { classifyZaredError, MESSAGE_KEY } from '../dictation/voice-errors.ts'
import { ErrorCode } from '../error-codes.ts'
import type { TextKey } from '../texts/text-key.ts'
import { reasonOfCode } from './code-reasons.ts'

export const OPEN_STT_SETTINGS = { kind: 'openSettings', tab: 'stt' } as const
export const OPEN_AUDIO_SETTINGS = { kind: 'openSettings', tab: 'audio' } as const
export const FORCE_RESTART = { kind: 'forceRestart' } as const

export type Recovery = typeof OPEN_STT_SETTINGS | typeof OPEN_AUDIO_SETTINGS | typeof FORCE_RESTART

interface ErrorPresentation {
  category: string
  /** What its kind says, where nothing closer is known; the meetings' dialog has words of its own. */
  messageKey: TextKey | null
  recoveries: readonly Recovery[]
}

export interface PresentationInput {
  context: 'zared' | 'meetingProcessing' | 'meetingStart'
  code?: number | string | null
  severity?: 'error' | 'warning'
}

/** How a failure is shown in the main window, and what the user can do about it. */
export function presentError({ context, code, severity = 'error' }: PresentationInput): ErrorPresentation {
  const number = normalizeErrorCode(code)
  if (context === 'zared') return presentZaredError(number, severity)
  if (context === 'meetingStart') return presentMeetingStartError(number)
  return { category: 'processing', messageKey: null, recoveries: [] }
}

function normalizeErrorCode(code: number | string | null | undefined): number | null {
  if (code === null || code === undefined || code === '') return null
  const number = Number(code)
  return Number.isInteger(number) ? number : null
}

const inRange = (code: number, first: number, last: number) => code >= first && code <= last
const isSttCode = (code: number) => inRange(code, ErrorCode.STTEngineNotInstalled, ErrorCode.TTSEngineNotInstalled - 1)
const isAudioCode = (code: number) => inRange(code, ErrorCode.AudioDeviceNotFound, ErrorCode.AudioBufferOverflow)

const STT_ENGINE_CODES: readonly number[] = [
  ErrorCode.STTModelLoadFailed,
  ErrorCode.STTSidecarSpawnFailed,
  ErrorCode.STTSidecarCrashed,
  ErrorCode.STTSidecarCommunicationFailed,
]
const COLLISION_CODES: readonly number[] = [ErrorCode.MeetingAlreadyRecording, ErrorCode.CaptionAlreadyActive]

function presentZaredError(code: number | null, severity: 'error' | 'warning'): ErrorPresentation {
  if (severity === 'warning') {
    return { category: 'llmSkipped', messageKey: 'zared.warning.llmSkipped', recoveries: [] }
  }
  if (code === ErrorCode.STTModelNotFound) {
    return { category: 'sttModelMissing', messageKey: MESSAGE_KEY.modelMissing, recoveries: [OPEN_STT_SETTINGS] }
  }
  if (code !== null && STT_ENGINE_CODES.includes(code)) {
    return { category: 'sttEngine', messageKey: MESSAGE_KEY.engine, recoveries: [] }
  }
  const id = classifyZaredError(code)
  if (id === 'micOpen') {
    return { category: 'audio', messageKey: MESSAGE_KEY.micOpen, recoveries: [OPEN_AUDIO_SETTINGS] }
  }
  const category = id && code !== null && isAudioCode(code) ? 'audio' : 'general'
  return {
    category,
    messageKey: id ? MESSAGE_KEY[id] : (reasonOfCode(code ?? ErrorCode.UnknownError) ?? 'error.general'),
    recoveries: [],
  }
}

type StartCategory = 'processing' | 'collision' | 'stt' | 'audio' | 'general'

function presentMeetingStartError(code: number | null): ErrorPresentation {
  const category = classifyStartCode(code) ?? 'general'
  return { category, messageKey: null, recoveries: startRecoveries(category) }
}

function classifyStartCode(code: number | null): StartCategory | null {
  if (code === null) return null
  if (code === ErrorCode.MeetingProcessingFailed) return 'processing'
  if (COLLISION_CODES.includes(code)) return 'collision'
  if (isSttCode(code)) return 'stt'
  return isAudioCode(code) ? 'audio' : null
}

function startRecoveries(category: StartCategory): readonly Recovery[] {
  if (category === 'stt') return [OPEN_STT_SETTINGS, FORCE_RESTART]
  if (category === 'audio') return [OPEN_AUDIO_SETTINGS, FORCE_RESTART]
  return category === 'processing' ? [] : [FORCE_RESTART]
}

export function settingsTabOf(presentation: ErrorPresentation): 'stt' | 'audio' | null {
  const recovery = presentation.recoveries.find((entry) => entry.kind === 'openSettings')
  return recovery?.kind === 'openSettings' ? recovery.tab : null
}
