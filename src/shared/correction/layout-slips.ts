import { type ScriptCounts, scriptCounts, type WordToken } from '../hangul/words.ts'
import { detectHangulTypedLatin } from './english-in-korean-mode.ts'
import { isCommonEnglishWord } from './english-lexicon.ts'
import { detectLatinTypedHangul, readSentenceStart } from './korean-in-english-mode.ts'
import type { Certainty, LayoutReading } from './layout-reading.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

interface Surroundings {
  counts: ScriptCounts
  /** It was typed in the wrong mode, and the program has corrected it already: the keyboard is still in that mode. */
  isCorrected(token: WordToken): boolean
  isExamined(token: WordToken): boolean
  isSentenceStart(token: WordToken): boolean
  isSentenceEnd(token: WordToken): boolean
  /** Half a foreign word may be Korean by accident. */
  isFinished(token: WordToken): boolean
}

/** So many words in a row leave no doubt that the keyboard was in the other mode. */
const CERTAIN_RUN = 2
/** Syllables. */
const LEAST_OF_PAIR = 3

/** 내 새 애 해 무 before these are "so", "to", "do", "go" and "an", but before a noun such as "server" they are Korean. */
const BEGINS_PHRASE = wordList(`
  i I I'm you your we our they he she it the this that these those my me not to a be and know have get see make
`)

const isHangul = (text: string) => scriptCounts(text).hangul > 0

/** For each word typed in the wrong keyboard mode what was meant. */
export function findLayoutSlips(
  tokens: readonly WordToken[],
  words: WordKnowledge,
  { counts, isCorrected, isExamined, isSentenceStart, isSentenceEnd, isFinished }: Surroundings,
): ReadonlyMap<WordToken, string> {
  const readInOtherMode = (token: WordToken): LayoutReading | null =>
    (isSentenceStart(token) ? readSentenceStart : detectLatinTypedHangul)(token.text, words) ??
    detectHangulTypedLatin(token.text, words)
  const candidates = tokens
    .filter(({ text }) => !/^\d+$/.test(text))
    .map((token) => ({ token, reading: isExamined(token) ? readInOtherMode(token) : null }))
  const slips = new Map<WordToken, string>()
  let run = 0
  let isHangulRun = false

  const isWordPair = (index: number): boolean => {
    const [one, other] = candidates.slice(index, index + 2)
    return (
      one?.reading?.isWord === true &&
      other?.reading?.isWord === true &&
      isFinished(other.token) &&
      one.reading.text.length + other.reading.text.length >= LEAST_OF_PAIR
    )
  }
  const isFollowedBySlip = (index: number): boolean => {
    const [candidate, next] = candidates.slice(index, index + 2)
    if (!candidate || !next?.reading || isHangul(next.token.text) !== isHangul(candidate.token.text)) return false
    return (
      /^(?:certain|outside-english)$/.test(next.reading.certainty) ||
      isWordPair(index + 1) ||
      isFollowedBySlip(index + 1)
    )
  }
  /** Korean words stand between English ones as well: 새 server, meeting 때. */
  const isKoreanAsTyped = (index: number, { text: typed }: WordToken, { text, certainty }: LayoutReading): boolean => {
    if (certainty !== 'among-slips' || !/^[가-힣]+$/.test(typed)) return false
    const next = candidates[index + 1]?.reading?.text ?? ''
    return !isCommonEnglishWord(text) || !((run > 0 && isHangulRun) || BEGINS_PHRASE.has(next))
  }
  const isSlip = (index: number, token: WordToken, certainty: Certainty): boolean => {
    if (certainty === 'certain' || isFollowedBySlip(index) || isWordPair(index) || isWordPair(index - 1)) return true
    const before = isHangulRun === isHangul(token.text) ? run : 0
    const previous = candidates[index - 1]?.token
    if (certainty === 'outside-english')
      return before > 0 || !previous || slips.has(previous) || isHangul(previous.text)
    if (certainty === 'among-korean') return before > 0 || counts.hangul > 0
    return before >= CERTAIN_RUN || (before > 0 && (certainty === 'beside-slip' || isSentenceEnd(token)))
  }

  for (const [index, { token, reading }] of candidates.entries()) {
    const isMeant = reading && !isKoreanAsTyped(index, token, reading) && isSlip(index, token, reading.certainty)
    const meant = isMeant ? reading.text : isFinished(token) ? reading?.repaired : undefined
    const isWrong = typeof meant === 'string'
    if (isWrong) slips.set(token, meant)
    if (isWrong || isCorrected(token)) {
      // A corrected word has the other script than the keyboard's mode.
      const isHangulMode = isWrong === isHangul(token.text)
      run = isHangulRun === isHangulMode ? run + 1 : 1
      isHangulRun = isHangulMode
      // After "server에" the Korean goes on.
      if (isWrong && isHangulMode && /[가-힣]$/.test(meant)) run = 0
    } else run = 0
  }
  return slips
}
