import type { Point, Rectangle } from '../popups/placement.ts'
import { type ScreenOcrResult, type ScreenOcrWord, unionRect } from './recognised-text.ts'

/**
 * Selecting on a picture as one selects in a document. A selection is a list of word indexes; points
 * and rectangles are in the picture's pixels.
 */
const LINE_DISTANCE_WEIGHT = 4
const DEFAULT_HIT_MARGIN = 2

/** Gaps as shares of the words' height: one piece up to the first, and two above the second, an ordinary blank. */
const JOINED_GAP = 0.05
const SEPARATE_GAP = 0.2

/** Scripts that are written without blanks between words; Korean isn't among them. */
const UNSPACED = /^[\u3000-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uff00-\uffef]$/u

const URL_PATTERN = /\b(?:https?:\/\/|www\.)[^\s<>"'`]+[^\s<>"'`.,;:!?)\]}]/giu
const EMAIL_PATTERN = /\b[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}\b/giu

export function rectFromPoints(one: Point, other: Point): Rectangle {
  return {
    x: Math.min(one.x, other.x),
    y: Math.min(one.y, other.y),
    width: Math.abs(one.x - other.x),
    height: Math.abs(one.y - other.y),
  }
}

export function containsPoint({ x, y, width, height }: Rectangle, point: Point, margin = 0): boolean {
  return (
    point.x >= x - margin && point.x <= x + width + margin && point.y >= y - margin && point.y <= y + height + margin
  )
}

export function wordAtPoint({ words }: ScreenOcrResult, point: Point, margin = DEFAULT_HIT_MARGIN): number | null {
  return words.find((word) => containsPoint(word, point, margin))?.index ?? null
}

const outside = (value: number, start: number, length: number) => Math.max(start - value, 0, value - (start + length))

function nearest<Item>(items: readonly Item[], distanceTo: (item: Item) => number): Item | undefined {
  let found: Item | undefined
  let shortest = Infinity
  for (const item of items) {
    const distance = distanceTo(item)
    if (distance >= shortest) continue
    shortest = distance
    found = item
  }
  return found
}

/** Where a drag ends: out in the margins it goes on along the lines. */
export function nearestWordIndex({ lines, words }: ScreenOcrResult, { x, y }: Point): number | null {
  const line = nearest(
    lines,
    (box) => LINE_DISTANCE_WEIGHT * outside(y, box.y, box.height) + outside(x, box.x, box.width),
  )
  if (!line) return null
  const ofLine = words.slice(line.start, line.start + line.count)
  return nearest(ofLine, (word) => outside(x, word.x, word.width))?.index ?? null
}

const range = (start: number, count: number) => Array.from({ length: count }, (_, offset) => start + offset)

/** Everything between two words in reading order. */
export function flowSelection(anchor: number, focus: number): number[] {
  return range(Math.min(anchor, focus), Math.abs(anchor - focus) + 1)
}

export function lineSelection({ words, lines }: ScreenOcrResult, index: number): number[] {
  const line = lines[words[index]?.line ?? -1]
  return line ? range(line.start, line.count) : []
}

export function allWords({ words }: ScreenOcrResult): number[] {
  return range(0, words.length)
}

function isUnspacedScript(character: string): boolean {
  return UNSPACED.test(character)
}

/** What stands between two pieces of text: nothing or a blank. */
export function joiner(before: string, after: string, gapRatio?: number): '' | ' ' {
  // The last code unit of a pair is no unspaced script, and neither is any character beyond the first plane.
  const [last, first] = [before.at(-1) ?? '', after.charAt(0)]
  if (isUnspacedScript(last) && isUnspacedScript(first)) return ''
  if (gapRatio === undefined || gapRatio > SEPARATE_GAP) return ' '
  if (gapRatio <= JOINED_GAP) return ''
  // Recognisers part addresses and paths at their signs.
  return /[./:\\]$/.test(before) || /^[:/?#@.&=+_~$-]/.test(after) ? '' : ' '
}

/** In reading order, each word once. */
function selectedWords({ words }: ScreenOcrResult, selection: readonly number[]): ScreenOcrWord[] {
  return [...new Set(selection)].sort((one, other) => one - other).flatMap((index) => words[index] ?? [])
}

export function selectionText(
  result: ScreenOcrResult,
  selection: readonly number[],
  { singleLine = false } = {},
): string {
  const lines: string[] = []
  let previous: ScreenOcrWord | undefined
  for (const word of selectedWords(result, selection)) {
    if (previous?.line === word.line) {
      const text = lines.pop() ?? ''
      const gap = (word.x - (previous.x + previous.width)) / Math.max(previous.height, word.height)
      lines.push(text + joiner(text, word.text, gap) + word.text)
    } else {
      lines.push(word.text)
    }
    previous = word
  }
  if (!singleLine) return lines.join('\n')
  return lines.reduce((text, line) => (text ? text + joiner(text, line) + line : line), '')
}

export function selectionBounds({ words }: ScreenOcrResult, selection: readonly number[]): Rectangle | null {
  const selected = selection.flatMap((index) => words[index] ?? [])
  return selected.length > 0 ? unionRect(selected) : null
}

/** One box for each run of neighbouring words, as high as their line, so that the boxes don't jump with each glyph. */
export function selectionHighlightRects(result: ScreenOcrResult, selection: readonly number[]): Rectangle[] {
  const boxes: Rectangle[] = []
  let previous: ScreenOcrWord | undefined
  for (const word of selectedWords(result, selection)) {
    const line = result.lines[word.line]
    const box = boxes.at(-1)
    if (box && previous?.line === word.line && previous.index + 1 === word.index) {
      box.width = word.x + word.width - box.x
    } else if (line) {
      boxes.push({ x: word.x, y: line.y, width: word.width, height: line.height })
    }
    previous = word
  }
  return boxes
}

/** Addresses as texts to open, mail addresses first. */
export function detectLinks(text: string): string[] {
  const mails = (text.match(EMAIL_PATTERN) ?? []).map((address) => `mailto:${address}`)
  const pages = (text.match(URL_PATTERN) ?? []).map((address) =>
    /^https?:\/\//i.test(address) ? address : `https://${address}`,
  )
  return [...new Set([...mails, ...pages])]
}
