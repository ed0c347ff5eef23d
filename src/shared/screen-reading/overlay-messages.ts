import type { Rectangle } from '../popups/placement.ts'
import type { ScreenOcrResult } from './recognised-text.ts'

/** The overlay's texts, named by their catalogue keys without "screenOcr.". Placeholders arrive unfilled. */
export const OVERLAY_STRING_KEYS = [
  'modeText',
  'modeRect',
  'copy',
  'copyLine',
  'precision',
  'workingPrecision',
  'resultPrecision',
  'errorPrecision',
  'copyImage',
  'saveImage',
  'savePdf',
  'translate',
  'summarize',
  'speak',
  'stopSpeak',
  'openLink',
  'search',
  'selectAll',
  'moveBar',
  'close',
  'language',
  'languageAuto',
  'statusRecognizing',
  'statusReady',
  'statusEmpty',
  'statusSelected',
  'hint',
  'toastCopied',
  'toastImageCopied',
  'toastSaved',
  'working',
  'resultTranslate',
  'resultSummary',
  'errorRecognition',
  'errorExport',
  'errorLlm',
  'errorTts',
  'errorLink',
  'errorInvalid',
  'errorEmpty',
] as const

/** These have another form for one word or character. */
export const COUNTED_OVERLAY_STRINGS = ['statusReady', 'statusSelected'] as const

export type OverlayStrings = Record<(typeof OVERLAY_STRING_KEYS)[number], string> &
  Partial<Record<`${(typeof COUNTED_OVERLAY_STRINGS)[number]}One`, string>>

export type ScreenOcrErrorKind = 'invalid' | 'empty' | 'llm' | 'tts' | 'link' | 'recognition' | 'export'

export interface ScreenOcrSessionPayload {
  sessionId: string
  /** PNG. */
  image: Uint8Array
  width: number
  height: number
  languages: string[]
  /** "auto" or a language tag. */
  language: string
  /** Whether this machine has a voice to read aloud with. */
  canSpeak: boolean
  _i18n: OverlayStrings
}

export type ScreenOcrRecognizedPayload = { sessionId: string; languages: string[] } & (
  | { ok: true; result: ScreenOcrResult }
  | { ok: false; error: string }
)

/** Areas are in the picture's pixels; null means the whole picture. */
export type ScreenOcrAction =
  | { type: 'copy-text' | 'translate' | 'summarize' | 'speak' | 'search-web'; text: string }
  | { type: 'copy-image' | 'save-image' | 'save-pdf'; rect: Rectangle | null }
  | { type: 'refine-text'; text: string; rect: Rectangle | null }
  | { type: 'stop-speak' }
  | { type: 'open-link'; url: string }
  | { type: 'set-language'; language: string }

export interface ScreenOcrRequest {
  sessionId: string
  requestId: number
  request: ScreenOcrAction
}

export type ScreenOcrAnswer =
  | { ok: true; text?: string; cancelled?: true }
  | {
      ok: false
      error: ScreenOcrErrorKind
      /** Says more than its kind. */
      text?: string
    }

export type ScreenOcrResponse = { requestId: number } & ScreenOcrAnswer
