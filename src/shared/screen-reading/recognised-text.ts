import { isRecord } from '../is-record.ts'
import type { Rectangle, Size } from '../popups/placement.ts'

/** All boxes are in the pixels of the captured picture. */
export interface ScreenOcrWord extends Rectangle {
  text: string
  /** Its line's position in `lines`. */
  line: number
  /** Its own position in `words`. */
  index: number
}

interface ScreenOcrLine extends Rectangle {
  /** The index of its first word; the others follow it. */
  start: number
  count: number
}

export interface ScreenOcrResult {
  /** Empty when the engine named none. */
  language: string
  lines: ScreenOcrLine[]
  words: ScreenOcrWord[]
}

/** Takes at least one rectangle. */
export function unionRect(rectangles: readonly Rectangle[]): Rectangle {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, width, height } of rectangles) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + width)
    bottom = Math.max(bottom, y + height)
  }
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/** Null for output of another shape: a broken answer must not look like a screen without text. */
export function parseOcrEngineOutput(output: unknown): ScreenOcrResult | null {
  if (!isRecord(output) || !Array.isArray(output.lines)) return null
  const result: ScreenOcrResult = {
    language: typeof output.lang === 'string' ? output.lang : '',
    lines: [],
    words: [],
  }
  for (const line of output.lines) {
    if (!isRecord(line) || !Array.isArray(line.words)) continue
    const start = result.words.length
    for (const word of line.words) {
      const box = isRecord(word) ? readWord(word) : null
      if (box) result.words.push({ ...box, line: result.lines.length, index: result.words.length })
    }
    const words = result.words.slice(start)
    if (words.length > 0) result.lines.push({ ...unionRect(words), start, count: words.length })
  }
  return result
}

function readWord({ t, x, y, w, h }: Record<string, unknown>): (Rectangle & { text: string }) | null {
  if (typeof t !== 'string' || !t) return null
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(w) || !isFiniteNumber(h)) return null
  return w > 0 && h > 0 ? { text: t, x, y, width: w, height: h } : null
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

/** Widened to whole pixels and cut to the picture; null when nothing of it is left. */
export function clampRect({ x, y, width, height }: Rectangle, bounds: Size): Rectangle | null {
  const left = Math.max(0, Math.floor(x))
  const top = Math.max(0, Math.floor(y))
  const right = Math.min(bounds.width, Math.ceil(x + width))
  const bottom = Math.min(bounds.height, Math.ceil(y + height))
  if (right - left < 1 || bottom - top < 1) return null
  return { x: left, y: top, width: right - left, height: bottom - top }
}

/**
 * The words whose centre lies in the rectangle, so that a neighbouring line that a drag brushes stays
 * out. Runs at every move of the mouse.
 */
export function wordsInRect({ words }: ScreenOcrResult, { x, y, width, height }: Rectangle): number[] {
  const selected: number[] = []
  for (const word of words) {
    const centreX = word.x + word.width / 2
    const centreY = word.y + word.height / 2
    if (centreX >= x && centreX <= x + width && centreY >= y && centreY <= y + height) selected.push(word.index)
  }
  return selected
}

export function wordsRelativeTo(result: ScreenOcrResult, rect: Rectangle): ScreenOcrWord[] {
  return wordsInRect(result, rect).map((index) => {
    const word = result.words[index] as ScreenOcrWord
    return { ...word, x: word.x - rect.x, y: word.y - rect.y }
  })
}

/** Engines read small text badly: enlarges it towards twice its size at 100 % display scaling, within their limit. */
export function chooseOcrScale(
  width: number,
  height: number,
  displayScaleFactor: number,
  maxDimension: number,
): number {
  const factor = Number.isFinite(displayScaleFactor) && displayScaleFactor > 0 ? displayScaleFactor : 1
  const longest = Math.max(width, height)
  if (longest <= 0) return 1
  const allowed = maxDimension / longest
  const scale = Math.round(Math.min(Math.max(1, 2 / factor), allowed) * 100) / 100
  return scale > allowed ? Math.floor(allowed * 100) / 100 : scale
}
