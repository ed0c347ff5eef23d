/** Durations of the dictation gesture, in milliseconds. */
export const TIMING = {
  /** A second press of the same binding within this time is a double press. */
  DOUBLE_PRESS_DURATION: 300,
  /** A dictation stopped earlier is an accidental press. */
  MIN_AUDIO_DURATION: 700,
  /** How long recorded audio waits for a speech engine that is not ready. */
  ABSOLUTE_MAX_WAIT: 120_000,
  AUDIO_LEVEL_INTERVAL: 100,
} as const

/** Captured and transcribed audio: signed, little-endian, without a header. */
export const AUDIO_FORMAT = {
  SAMPLE_RATE: 16_000,
  CHANNELS: 1,
  BIT_DEPTH: 16,
  BYTES_PER_SAMPLE: 2,
} as const

/** Of the audio and video files that can be turned into text. */
export const SUPPORTED_MEDIA_EXTENSIONS = [
  'mp3',
  'wav',
  'm4a',
  'ogg',
  'flac',
  'wma',
  'aac',
  'mp4',
  'mkv',
  'webm',
  'avi',
  'mov',
]

export const WINDOW_SIZE = {
  MAIN: { width: 1104, height: 816 },
  RECORDING_TIP: { width: 280, height: 80 },
  RESULT_POPUP: { width: 400, height: 200 },
} as const

export const RecognitionState = {
  IDLE: 'idle',
  PREPARING: 'preparing',
  CONNECTING: 'connecting',
  READY: 'ready',
  RECOGNIZING: 'recognizing',
  COMPLETED: 'completed',
  CANCELLED: 'cancelled',
  ERROR: 'error',
  DESTROYED: 'destroyed',
} as const
export type RecognitionState = (typeof RecognitionState)[keyof typeof RecognitionState]

export const AudioState = {
  IDLE: 'idle',
  INITIALIZING: 'initializing',
  STREAMING: 'streaming',
  STOPPED: 'stopped',
} as const
export type AudioState = (typeof AudioState)[keyof typeof AudioState]
