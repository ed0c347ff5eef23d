import { ENDS_QUOTATION } from '../dictation/joined-text.ts'
import { UNSPACED_SCRIPTS } from '../typing/text/joined-texts.ts'

const NO_SPACE_AFTER = '([{<“„‘«‹「『【〔〈《（［｛/\\@#_-'
const NO_SPACE_BEFORE = '.,;:!?)]}>…%’”»›」』】〕〉》、。，．！？：；）］｝'
const UNSPACED = new RegExp(`[${UNSPACED_SCRIPTS}\\u3000-\\u303f\\uff00-\\uffef]`, 'u')

const COMPARED_CHARS = 200

/** What to insert at the caret: the suggestion, with a blank before it where the words would run together. */
export function joinSuggestion(prefix: string, candidate: string, joint: 'attach' | 'separate' = 'separate'): string {
  const before = Array.from(prefix.slice(-2)).at(-1)
  const [after] = candidate
  if (joint === 'attach' || before === undefined || after === undefined) return candidate
  const needsNone =
    /\s/.test(before + after) ||
    (NO_SPACE_AFTER.includes(before) && !ENDS_QUOTATION.test(prefix.slice(-COMPARED_CHARS))) ||
    NO_SPACE_BEFORE.includes(after) ||
    UNSPACED.test(before + after)
  return needsNone ? candidate : ` ${candidate}`
}

export function splitFirstWord(candidate: string): { word: string; rest: string } {
  const text = candidate.trimStart()
  const [word = ''] = /^\S*/.exec(text) ?? []
  return { word, rest: text.slice(word.length).trimStart() }
}

/**
 * What is still to be inserted when the text before the caret may have been typed on; null when it became
 * another one. Only its end is known.
 */
export function restAfterTyping(prefix: string, current: string, insertion: string): string | null {
  const end = (text: string) => text.slice(-COMPARED_CHARS)
  for (let typed = 0; typed < insertion.length; typed += 1) {
    if (end(prefix + insertion.slice(0, typed)) === end(current)) return insertion.slice(typed)
  }
  return null
}
