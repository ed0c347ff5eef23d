/** What ends a sentence, for use within a character class. */
export const SENTENCE_TERMINATORS = '.!?。！？…'
export const SENTENCE_BREAK = new RegExp(`[${SENTENCE_TERMINATORS}\\n]+`)

export function collapseBlanks(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** At most this many units from the start, and never half of a character. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const last = text.charCodeAt(length - 1)
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? length - 1 : length)
}

/** The end of the text before the caret, on one line. */
export function prefixTail(prefix: string, length = 14): string {
  return collapseBlanks(prefix).slice(-length)
}
