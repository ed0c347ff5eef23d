import type { Rectangle } from '../../shared/popups/placement.ts'
import type {
  OverlayStrings,
  ScreenOcrRecognizedPayload,
  ScreenOcrResponse,
  ScreenOcrSessionPayload,
} from '../../shared/screen-reading/overlay-messages.ts'
import type { ScreenOcrResult } from '../../shared/screen-reading/recognised-text.ts'

/** One display as it was at one moment. */
export interface ScreenOcrShot {
  png: Uint8Array
  /** In the display's own pixels. */
  width: number
  height: number
  scaleFactor: number
  /** Where the display lies, in device-independent pixels. */
  displayBounds: Rectangle
  /** The PNG of a part, given in whole pixels of the picture. */
  crop(rect: Rectangle): Uint8Array
}

export interface OcrRecognizeRequest {
  imagePath: string
  /** "auto" or one of the listed tags. */
  language: string
  /** How much to enlarge the picture before reading. */
  scale: number
  signal: AbortSignal
}

export interface OcrEnginePort {
  /** The longest side of a picture, enlarged, that the engine takes. */
  readonly maxDimension: number
  isSupported(): boolean
  listLanguages(): Promise<string[]>
  /** In the pixels of the given picture. Fails with `ScreenOcrUnavailable` where nothing can read. */
  recognize(request: OcrRecognizeRequest): Promise<ScreenOcrResult>
}

interface PrecisionOcrRequest {
  imagePath: string
  signal: AbortSignal
  maxOutputTokens: number
}

export interface PrecisionOcrPort {
  recognize(request: PrecisionOcrRequest): Promise<string>
}

export interface OverlayPort {
  /** Shows the overlay once its page has drawn the picture. */
  show(displayBounds: Rectangle, payload: ScreenOcrSessionPayload): void
  notifyReady(sessionId: string): void
  sendRecognized(payload: ScreenOcrRecognizedPayload): void
  respond(payload: ScreenOcrResponse): void
  hide(): void
}

export type SavedKind = 'png' | 'pdf'

export interface FilesPort {
  writeTemp(name: string, data: Uint8Array | string): Promise<string>
  remove(path: string): Promise<void>
  /** Undefined when the user cancels. */
  askSavePath(kind: SavedKind, defaultName: string): Promise<string | undefined>
  write(path: string, data: Uint8Array): Promise<void>
}

export interface ScreenOcrDeps {
  capture(): Promise<ScreenOcrShot>
  engine: OcrEnginePort
  precision: PrecisionOcrPort
  overlay: OverlayPort
  files: FilesPort
  renderPdf(htmlPath: string): Promise<Uint8Array>
  clipboard: {
    writeText(text: string): Promise<void>
    writeImage(png: Uint8Array): Promise<void>
  }
  llm: {
    translate(text: string, signal: AbortSignal, timeoutMs: number): Promise<string>
    summarize(text: string, signal: AbortSignal, timeoutMs: number): Promise<string>
  }
  tts: {
    isAvailable(): boolean
    speak(text: string): Promise<void>
    stop(): void
  }
  /** False when the policy for addresses refuses it. */
  openExternal(url: string): Promise<boolean>
  config: {
    getOcrLanguage(): string
    setOcrLanguage(language: string): void
  }
  strings(): OverlayStrings
  now?(): number
}
