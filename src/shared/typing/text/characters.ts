/** What ends a sentence, for use within a character class. */
export const SENTENCE_TERMINATORS = '.!?。！？…'

/** What stands before and behind a full stop that ends no sentence. */
const WITHIN_SENTENCE = [
  // "3.5", "27.12.2026", "example.com"
  ['[\\p{LC}\\d]', '[\\p{Ll}\\d]'],
  // "2026. 12. 27. 오후"
  ['\\d', ' \\d\\d?\\.'],
  ['\\d\\. \\d\\d?', ' '],
  // "27. Dezember", "im 3. Stock"
  ['(?<!\\d)\\d\\d?', ' (?:Jan|Feb|Mär|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez)'],
  ['(?<!\\p{L})(?:am|im|der|die|das|dem|den|des|zum|zur|vom|beim|bis) \\d\\d?', ''],
  // "z. B.", "J. Kim", "Dr. Kim", "No. 5"
  ['(?<![\\p{L}\\p{M}]|[ap]\\.)(?:(?!I)\\p{LC}|Dr|Mrs?|Ms|Prof|Sra?|St|Fr|Hr|bzw|ca|inkl|vs)', ''],
  ['(?<!\\p{L})(?:N[or]|Tel|\\p{L}*str)', ' ?\\d'],
].map(([before, behind]) => `(?<=${before}\\.)${behind}`)

export const FULL_STOP = `\\.(?!${WITHIN_SENTENCE.join('|')})`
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
