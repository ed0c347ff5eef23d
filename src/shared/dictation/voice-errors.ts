import { ErrorCode } from '../error-codes.ts'

/** What a failed dictation says to the user; each id has a sentence under "zared.error.<id>". */
const CODES_BY_MESSAGE = {
  modelMissing: [ErrorCode.STTModelNotFound],
  engineMissing: [ErrorCode.STTEngineNotInstalled],
  engine: [
    ErrorCode.STTModelNotLoaded,
    ErrorCode.STTModelLoadFailed,
    ErrorCode.STTSidecarSpawnFailed,
    ErrorCode.STTSidecarCrashed,
    ErrorCode.STTSidecarCommunicationFailed,
  ],
  micOpen: [
    ErrorCode.AudioDeviceNotFound,
    ErrorCode.AudioDeviceAccessDenied,
    ErrorCode.AudioDeviceBusy,
    ErrorCode.AudioCaptureStartFailed,
    ErrorCode.AudioNoPermission,
  ],
  micLost: [ErrorCode.AudioCaptureFailed, ErrorCode.AudioStreamError],
  noSpeech: [ErrorCode.STTNoAudioData],
  tooShort: [ErrorCode.STTAudioTooShort],
  transcription: [ErrorCode.STTTranscriptionFailed, ErrorCode.STTTranscriptionTimeout],
  captionActive: [ErrorCode.CaptionAlreadyActive],
  meetingActive: [ErrorCode.MeetingAlreadyRecording],
  llmFailed: [
    ErrorCode.LLMModelNotFound,
    ErrorCode.LLMProcessingFailed,
    ErrorCode.LLMProcessingTimeout,
    ErrorCode.LLMResponseParseFailed,
    ErrorCode.LLMPromptTooLong,
    ErrorCode.ChainExecutionFailed,
  ],
} as const

type VoiceErrorId = keyof typeof CODES_BY_MESSAGE

const IDS = Object.keys(CODES_BY_MESSAGE) as VoiceErrorId[]

export const MESSAGE_KEY = Object.fromEntries(IDS.map((id) => [id, `zared.error.${id}`])) as {
  [Id in VoiceErrorId]: `zared.error.${Id}`
}

export function classifyZaredError(code: number | null | undefined): VoiceErrorId | null {
  return IDS.find((id) => (CODES_BY_MESSAGE[id] as readonly number[]).includes(code ?? Number.NaN)) ?? null
}
