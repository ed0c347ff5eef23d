/** What ends a sentence, for use within a character class. */
export const SENTENCE_TERMINATORS = '.!?。！？…'

/** None of those in "3.5", "example.com", "27. 12.", "27. Dezember" and "J. Kim". */
const FULL_STOP = '(?<!(?<![\\p{L}\\p{M}])\\p{LC})\\.(?![\\p{L}\\d]|(?<=\\d\\.) ?\\S)'
/** One sign that ends a sentence, for use in a regular expression with the flag "u". */
export const SENTENCE_END = `(?:[${SENTENCE_TERMINATORS.replace('.', '')}]|${FULL_STOP})`
export const SENTENCE_BREAK = new RegExp(`(?:${SENTENCE_END}|\\n)+`, 'u')

export function collapseBlanks(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** The end of the text before the caret, on one line. */
export function prefixTail(prefix: string, length = 14): string {
  return collapseBlanks(prefix).slice(-length)
}
