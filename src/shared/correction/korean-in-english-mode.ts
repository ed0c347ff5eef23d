import { finalSoundOfAcronym, particleAgrees } from '../hangul/final-sound.ts'
import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { isCommonEnglishWord, looksUnpronounceableLatin } from './english-lexicon.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import { readCleanly, readParticle } from './key-reading.ts'
import type { LayoutReading } from './layout-reading.ts'
import { normalizeLingeringShift } from './lingering-shift.ts'
import { KOREAN_COUNTER_KEYS, PARTICLE_KEYS } from './particles.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

const SHORTEST_ENGLISH = 3
/** With fewer, names such as "goslate" would begin with one. */
const SHORTEST_KOREAN_KEYS = 5
/** So few keys end words of many languages. */
const SHORT_PARTICLE_KEYS = 2
const LONGEST_ABBREVIATION = 4
/** ㅇㅇ ㅇㅋ ㄱㄱ ㄴㄴ ㄹㅇ ㅇㅈ ㄱㅅ ㅈㅅ ㅊㅋ ㄷㄷ ㅎㅇ ㅂㅂ ㅅㄱ: units and codes as well. */
const CHAT_INITIALS = wordList('dd dz rr ss fd dw rt wt cz ee gd qq tr')
/** Names that no dictionary has, with 을 를 에서 과 와 으로, as hardly one ends by itself, or with 가 에 로 은 는 의. */
const NAME_WITH_PARTICLE = /^[A-Za-z]{3,}?(?:([df]mf|dptj|[rd]hk|dmfh)|rk|dp|fh|[ds]ms|dml)$/

/** So common that, after Korean, no name is meant by their keys, though those could be one. */
const COMMON_KOREAN = wordList(`
  다시 너무 이미 모두 모든 아마 마침 어디 마음 얘기 화면 연결 모델 점심 엄마 동생 여기 만약 그래 다음 매일 매주 매번
  변경 죄송 무료 해결 노래 여행 바다 코드 배포 메뉴 검색 내년 한달 저도 나도 너도 내가 해요 해서 하면 가면 오면 보면 아래
  대신 때문 따라 도움 믿음 도시 모레 답변 결재 품의서 반차 재택 면접 담당 대표 대리 거래 매출 매입 재고 금액 마감 대책
  서명 카드 엑셀 스캔
`)

/** What a word typed in English mode writes in Korean mode; null when that is nothing. */
export function detectLatinTypedHangul(word: string, words: WordKnowledge): LayoutReading | null {
  if (/^([zgbn])\1{1,7}$/.test(word)) {
    // In English "zzz" is a sleeper.
    return { text: latinToHangul(word).text, certainty: word.length >= 3 ? 'outside-english' : 'beside-slip' }
  }
  if (CHAT_INITIALS.has(word)) return { text: latinToHangul(word).text, certainty: 'among-slips' }
  const [, digits = '', letters = ''] = /^(\d+)([A-Za-z]+)$/.exec(word) ?? []
  if (digits) return readAfterNumber(digits, letters, words)
  const [, size = '', particle = ''] = /^([A-Z][A-Za-z]*\d+)(dp|dptj|dms|sms|dmf|fmf|fh|dmfh|eh)$/.exec(word) ?? []
  if (size) return { text: size + latinToHangul(particle).text, certainty: 'among-korean' }
  const [, begun = '', latin = ''] = /^([가-힣]+)([A-Za-z]+)$/.exec(word) ?? []
  if (begun) return continueHangul(begun, latin, words)
  if (!/^[A-Za-z]{2,}$/.test(word) || word === word.toUpperCase()) return null

  const keys = normalizeLingeringShift(word)
  const hangul = keys && readCleanly(keys)
  const isKorean = hangul !== null && hangul !== '' && words.isKorean(hangul)
  if (isLibrary(word, words)) return null
  if (hangul && COMMON_KOREAN.has(hangul)) return { text: hangul, certainty: 'after-korean', isWord: true }
  if (words.isLatin(word)) return isKorean ? { text: hangul, certainty: 'among-slips' } : null
  if (hangul) {
    if (hangul.length === 1)
      return { text: hangul, certainty: isKorean ? 'beside-slip' : 'among-slips', isWord: isKorean }
    const isCertain = isKorean && (hangul.length > 2 || looksUnpronounceableLatin(word))
    // "smth" and "didirkan" are 느소 and 야야가무.
    const certainty = word.length > LONGEST_ABBREVIATION && words.isWholeKorean(hangul) ? 'certain' : 'outside-english'
    return { text: hangul, certainty: isCertain ? certainty : 'beside-slip', isWord: words.isWholeKorean(hangul) }
  }
  const mixed = splitMixedWord(word, words)
  if (!mixed) return readNameWithParticle(word)
  const ending = hangulToLatin(mixed.replace(/^[A-Za-z]+/, ''))
  const isCertain = ending.length > SHORT_PARTICLE_KEYS && PARTICLE_KEYS.has(ending)
  // "easydl" and "clisk" are names as well.
  const isDoubtful = /^[a-z]+(?:dl|sk)$/.test(word)
  return { text: mixed, certainty: isCertain ? 'certain' : isDoubtful ? 'beside-slip' : 'among-korean' }
}

function readNameWithParticle(word: string): LayoutReading | null {
  const [match, unmistakable] = NAME_WITH_PARTICLE.exec(word) ?? []
  if (match === undefined) return null
  const keys = unmistakable ?? /(?:[ds]ms|dml|..)$/.exec(word)?.[0] ?? ''
  const text = word.slice(0, -keys.length) + latinToHangul(keys).text
  return { text, certainty: unmistakable ? 'among-korean' : 'beside-slip' }
}

/** "solverjs" and "payrollsdk" end like Korean words. */
function isLibrary(word: string, { isLatin }: WordKnowledge): boolean {
  const [, name = ''] = /^([a-z]{5,})(?:js|sdk)$/.exec(word) ?? []
  return name !== '' && isLatin(name)
}

/** 에, 은, 는, 을, 로, 으로 and 도, as in 10:30에; 5dl is a measure. */
const AFTER_NUMBER = /^(?:dp|dms|sms|dmf|fh|dmfh|eh)$/

function readAfterNumber(digits: string, letters: string, { isKorean }: WordKnowledge): LayoutReading | null {
  const counter = KOREAN_COUNTER_KEYS.get(letters) ?? (AFTER_NUMBER.test(letters) && latinToHangul(letters).text)
  if (counter) return { text: digits + counter, certainty: 'among-korean' }
  const hangul = readCleanly(letters, 2)
  return hangul && isKorean(hangul) ? { text: digits + hangul, certainty: 'certain' } : null
}

/** The keys after the last syllable may still belong to it. */
function continueHangul(begun: string, latin: string, { isKorean, isLatin }: WordKnowledge): LayoutReading | null {
  const keys = normalizeLingeringShift(latin)
  if (keys === null || (latin.length > 1 && isLatin(latin))) return null
  const whole = readCleanly(hangulToLatin(begun) + keys)
  return whole && isKorean(whole) ? { text: whole, certainty: 'certain' } : null
}

/** Takes a word typed in English mode apart into the English and the Korean that were meant. */
function splitMixedWord(word: string, words: WordKnowledge): string | null {
  for (let length = word.length - 2; length >= 1; length -= 1) {
    const [english, keys] = [word.slice(0, length), word.slice(length)]
    if (!isEnglishPart(english, words)) continue
    const korean = readKoreanPart(english, keys, words)
    if (korean) return english + korean
  }
  for (let length = SHORTEST_KOREAN_KEYS; length <= word.length - SHORTEST_ENGLISH; length += 1) {
    const korean = readCleanly(word.slice(0, length), 2)
    if (!korean || !words.isKorean(korean)) continue
    const rest = word.slice(length)
    if (isEnglishPart(rest, words)) return korean + rest
    const mixed = splitMixedWord(rest, words)
    if (mixed && /^[A-Za-z]/.test(mixed)) return korean + mixed
  }
  return null
}

/** A word, an acronym or a name such as "GitHub". All other names begin with some short, rare word. */
function isEnglishPart(text: string, { isEnglish }: WordKnowledge): boolean {
  if (/^[A-Z]{2,5}$/.test(text)) return true
  if (text.length < SHORTEST_ENGLISH) return false
  if (/^[A-Z]?[a-z]+[A-Z]/.test(text)) {
    return (text.match(/[A-Z]?[a-z]+|[A-Z]+/g) ?? []).every(
      (part) => part.length >= SHORTEST_ENGLISH && isEnglish(part),
    )
  }
  return (
    isCommonEnglishWord(text) ||
    COMMON_TECH_ACRONYMS.has(text) ||
    (text.length > LONGEST_ABBREVIATION && isEnglish(text))
  )
}

function readKoreanPart(english: string, keys: string, { isKorean }: WordKnowledge): string | null {
  if (/[A-Z]/.test(keys.charAt(0)) && /[A-Z]$/.test(english)) return null
  const particle = readParticle(keys)
  const isAcronym = /^[A-Z]+$/.test(english)
  if (particle && !(isAcronym && particleAgrees(particle, finalSoundOfAcronym(english)) === false)) return particle
  const korean = readCleanly(keys, 2)
  return korean && isKorean(korean) ? korean : null
}
