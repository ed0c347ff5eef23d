import { scriptCounts, type WordToken } from '../hangul/words.ts'
import { ENOUGH_EVIDENCE, type LayoutReading } from './layout-reading.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

interface TypedWord {
  token: WordToken
  /** The keyboard's mode in which it was typed. */
  isHangulMode: boolean
  /** What was meant if that mode was wrong; null when it can't have been. */
  reading: LayoutReading | null
}

/** Beside nouns such as "server" 내 새 애 해 are Korean; in a sentence with these they are "so", "to", "do" and "go". */
const SENTENCE_WORDS = wordList(`
  i I I'm you your we our they he she it the this that these those my me not a be and know have get see make
`)

export const isHangul = (text: string) => scriptCounts(text).hangul > 0
const isSure = ({ reading }: TypedWord) => reading !== null && reading.evidence > 0

/**
 * For each word typed in the wrong keyboard mode what was meant. Nobody changes the mode at every word: neighbours that
 * can be read in the other mode were all typed in the wrong one, or none was.
 */
export function findLayoutSlips(typed: readonly TypedWord[], words: WordKnowledge): ReadonlyMap<WordToken, string> {
  const slips = new Map<WordToken, string>()
  let before = ''
  for (const row of splitIntoRows(typed)) {
    // Where all is English so far, two syllables may also be a name: "spdy" is 네요.
    const isAmongKorean = isHangul(before || (row[0]?.reading?.text.charAt(0) ?? ''))
    const evidence = row.reduce((sum, { reading }) => sum + (reading?.evidence ?? 0), isAmongKorean ? 1 : 0)
    for (const [index, { token, reading }] of row.entries()) {
      const isWrong = evidence >= ENOUGH_EVIDENCE && !isMeant(token.text, row, index, words)
      const meant = isWrong ? reading?.text : reading?.repaired
      // What was corrected before reads as it stands.
      if (meant && meant !== token.text) slips.set(token, meant)
      before += slips.get(token) ?? token.text
    }
  }
  return slips
}

/** Neighbours typed in one mode that can be read in the other. Every other word is a row of its own. */
function splitIntoRows(typed: readonly TypedWord[]): TypedWord[][] {
  const rows: TypedWord[][] = []
  for (const word of typed) {
    const row = rows.at(-1)
    const previous = row?.at(-1)
    if (previous?.reading && word.reading && previous.isHangulMode === word.isHangulMode) row?.push(word)
    else rows.push([word])
  }
  return rows
}

/** Whether a word that makes sense in either mode stands rightly among slips. */
function isMeant(text: string, row: readonly TypedWord[], index: number, words: WordKnowledge): boolean {
  if (words.isKorean(text)) {
    // 새 server, update 해
    const [previous = '', next = ''] = [row[index - 1], row[index + 1]].map((word) => word?.reading?.text)
    const isAmongEnglish = previous && next && !isHangul(previous + next)
    return !isAmongEnglish && !row.some(({ reading }) => reading && SENTENCE_WORDS.has(reading.text))
  }
  // Who saw one word corrected may go on in English: "so", "to do".
  return words.isLatin(text) && !row.slice(index).some(isSure) && row.filter(isSure).length < 2
}
