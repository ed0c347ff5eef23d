import { tokenizeWords } from '../hangul/words.ts'
import type { TypoCorrection } from './typo-correction.ts'

/** One deletion before the caret and what is typed in its place; the caret never moves. */
export interface TypoReplacementPlan {
  deleteCount: number
  insertText: string
  originalText: string
  corrections: TypoCorrection[]
}

const LONGEST_PLAN = 120
/** What may be typed while a text is being looked at, without spoiling the answer. */
export const LONGEST_ADDITION = 6

export function planTypoReplacement(
  prefix: string,
  corrections: readonly TypoCorrection[],
): TypoReplacementPlan | null {
  const ordered = corrections.toSorted((a, b) => a.start - b.start)
  const first = ordered[0]
  if (!first) return null
  const originalText = prefix.slice(first.start)
  if (!originalText || originalText.length > LONGEST_PLAN || !isSafeToBackspace(originalText)) return null
  let insertText = ''
  let written = first.start
  for (const { start, end, from, to } of ordered) {
    if (start < written || prefix.slice(start, end) !== from) return null
    insertText += prefix.slice(written, start) + to
    written = end
  }
  insertText += prefix.slice(written)
  if (!isSafeToBackspace(insertText.replace(/[\r\n]/g, ''))) return null
  return { deleteCount: originalText.length, insertText, originalText, corrections: ordered }
}

/** The same plan for a text to which a little was added meanwhile; null when it changed otherwise. */
export function rebaseTypoReplacementPlan(
  plan: TypoReplacementPlan,
  checkedPrefix: string,
  currentPrefix: string,
  maxDeleteChars = LONGEST_PLAN,
): TypoReplacementPlan | null {
  if (!currentPrefix.startsWith(checkedPrefix)) return null
  const added = currentPrefix.slice(checkedPrefix.length)
  const deleteCount = plan.deleteCount + added.length
  if (added.length > LONGEST_ADDITION || !isSafeToBackspace(added) || deleteCount > maxDeleteChars) return null
  if (!added) return plan
  return {
    ...plan,
    deleteCount,
    originalText: plan.originalText + added,
    insertText: plan.insertText + added,
  }
}

/** Whether each backspace takes exactly one character of the text. */
function isSafeToBackspace(text: string): boolean {
  return (
    !/[\r\n\u{10000}-\u{10ffff}]|\p{M}/u.test(text) &&
    Array.from(text).every((character) => !isUnsafeCodePoint(character.charCodeAt(0)))
  )
}

/** Conjoining jamo, invisible marks and variation selectors: they go together with a neighbour, or not at all. */
function isUnsafeCodePoint(code: number): boolean {
  return (code >= 0x1100 && code <= 0x11ff) || (code >= 0x200b && code <= 0x200f) || (code >= 0xfe00 && code <= 0xfe0f)
}

/** Whether the user put the word back as it was typed. */
export function detectTypoRevert(
  currentPrefix: string,
  { from, to, tailLength }: { from: string; to: string; tailLength: number },
): boolean {
  const words = tokenizeWords(currentPrefix.slice(-Math.max(tailLength + 40, 60))).map(({ text }) => text)
  return words.includes(from) && !words.includes(to)
}
