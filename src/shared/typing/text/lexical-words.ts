import { SENTENCE_END } from './characters.ts'
import { UNSPACED_SCRIPTS } from './joined-texts.ts'

const UNSPACED = new RegExp(`[${UNSPACED_SCRIPTS}]`, 'gu')
const ENDS = new RegExp(`${SENTENCE_END}|\\n`, 'gu')
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
const UNSPACED_CHARS_PER_WORD = 2

let segmenter: Intl.Segmenter | null | undefined

/** Cuts texts without blanks into words by a dictionary; null where the platform has none. */
export function getWordSegmenter(): Intl.Segmenter | null {
  segmenter ??= 'Segmenter' in Intl ? new Intl.Segmenter(undefined, { granularity: 'word' }) : null
  return segmenter
}

function countSpacedWords(text: string): number {
  return text.split(/\s+/).filter((piece) => LETTER_OR_DIGIT.test(piece)).length
}

/** Words as a reader counts them, whether or not the script puts blanks between them. */
export function countLexicalWords(text: string, words = getWordSegmenter()): number {
  if (text.search(UNSPACED) < 0) return countSpacedWords(text)
  if (words) return [...words.segment(text)].filter(({ isWordLike }) => isWordLike).length
  return text
    .split(/\s+/)
    .filter((piece) => LETTER_OR_DIGIT.test(piece))
    .reduce((sum, piece) => {
      const unspaced = piece.match(UNSPACED)?.length ?? 0
      return sum + Math.max(1, Math.floor(unspaced / UNSPACED_CHARS_PER_WORD))
    }, 0)
}

export function countSentences(text: string): number {
  return text.match(ENDS)?.length ?? 0
}
