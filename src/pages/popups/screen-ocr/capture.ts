import type { Point, Rectangle } from '../../../shared/popups/placement.ts'
import type { OverlayStrings } from '../../../shared/screen-reading/overlay-messages.ts'
import type { ScreenOcrResult } from '../../../shared/screen-reading/recognised-text.ts'
import { selectionBounds, selectionText } from '../../../shared/screen-reading/text-selection.ts'

/** What belongs to one capture: a new one begins with all of it fresh. */
const fresh = () => ({
  /** Missing while the overlay is closed. */
  sessionId: undefined as string | undefined,
  result: undefined as ScreenOcrResult | undefined,
  isRecognizing: false,
  recognitionError: undefined as string | undefined,
  /** Indexes of the selected words. */
  selection: [] as number[],
  /** The word where a selection along the text began. */
  anchor: undefined as number | undefined,
  /** Drawn by the user, in the picture's pixels. */
  region: undefined as Rectangle | undefined,
  isSpeaking: false,
  isReadingPrecisely: false,
})

/** The captured picture and what the user has selected on it. */
export const capture = {
  ...fresh(),
  width: 0,
  height: 0,
  mode: 'text' as 'text' | 'rect',
  texts: {} as Partial<OverlayStrings>,
}

export function forgetCapture(): void {
  Object.assign(capture, fresh())
}

/** Around selected words, in the picture's pixels. */
const REGION_PADDING = 8

const scaleX = () => (capture.width > 0 && innerWidth > 0 ? capture.width / innerWidth : 1)
const scaleY = () => (capture.height > 0 && innerHeight > 0 ? capture.height / innerHeight : 1)

export function toPicture({ x, y }: Point): Point {
  return { x: x * scaleX(), y: y * scaleY() }
}

export function toWindow({ x, y, width, height }: Rectangle): Rectangle {
  return { x: x / scaleX(), y: y / scaleY(), width: width / scaleX(), height: height / scaleY() }
}

/** A length in the window's pixels as one on the picture. */
export function lengthOnPicture(pixels: number): number {
  return pixels * scaleX()
}

export function selectedText(singleLine = false): string {
  return capture.result ? selectionText(capture.result, capture.selection, { singleLine }) : ''
}

/** What picture and PDF show; null means the whole picture. It may reach past the edges. */
export function exportRegion(): Rectangle | null {
  if (capture.region) return capture.region
  const bounds = capture.result && selectionBounds(capture.result, capture.selection)
  if (!bounds) return null
  return {
    x: bounds.x - REGION_PADDING,
    y: bounds.y - REGION_PADDING,
    width: bounds.width + 2 * REGION_PADDING,
    height: bounds.height + 2 * REGION_PADDING,
  }
}
