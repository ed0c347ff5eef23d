/** What ends a sentence, for use within a character class. */
export const SENTENCE_TERMINATORS = '.!?。！？…'
export const SENTENCE_BREAK = new RegExp(`[${SENTENCE_TERMINATORS}\\n]+`)

export function collapseBlanks(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** The end of the text before the caret, on one line. */
export function prefixTail(prefix: string, length = 14): string {
  return collapseBlanks(prefix).slice(-length)
}
