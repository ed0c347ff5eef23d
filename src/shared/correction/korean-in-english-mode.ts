import { finalSoundOfAcronym, particleAgrees } from '../hangul/final-sound.ts'
import { hangulToLatin, latinToHangul } from '../hangul/two-set-keyboard.ts'
import { isCommonEnglishWord, looksUnpronounceableLatin } from './english-lexicon.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import { readCleanly, readParticle } from './key-reading.ts'
import { ENOUGH_EVIDENCE, type LayoutReading } from './layout-reading.ts'
import { normalizeLingeringShift } from './lingering-shift.ts'
import { ENGLISH_MISSPELLINGS } from './misspellings.ts'
import { KOREAN_COUNTER_KEYS, PARTICLE_KEYS } from './particles.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

const SHORTEST_ENGLISH = 3
/** With fewer, names such as "goslate" would begin with one. */
const SHORTEST_KOREAN_KEYS = 5
const LONGEST_ABBREVIATION = 4
/** ㅇㅇ ㅇㅋ ㄱㄱ ㄴㄴ ㄹㅇ ㅇㅈ ㄱㅅ ㅈㅅ ㅊㅋ ㄷㄷ ㅎㅇ ㅂㅂ ㅅㄱ: units and codes as well. */
const CHAT_INITIALS = wordList('zz gg bb nn dd dz rr ss fd dw rt wt cz ee gd qq tr')
/** So common that no other word is meant by their keys, whatever stands around. */
const CORE_KOREAN_WORDS = wordList(`
  잘 왜 뭐 쓸 안녕 한글 오늘 내일 어제 지금 우리 그냥 진짜 정말 너무 많이 조금 아주 가장 제일 다시 먼저 이미 아직 벌써 계속 함께 같이
  혼자 바로 직접 모두 모든 전부 각각 서로 혹시 아마 역시 물론 일단 우선 거의 전혀 결국 마침 날씨 좋아 좋은 좋고 좋네 맞아 맞네 맞고 있다
  있어 있네 있고 있는 없다 없어 없네 없고 없는 같아 같은 같네 사랑 먹어 먹고 먹자 이건 이거 그건 그거 저건 저거 어떤 어디 언제 누구 무슨
  얼마 시간 사람 생각 마음 얘기 혜택 했죠 했어 했다 소견 거야 거다 할까 까지 부터 에서 에게 으로 예를 걔네 계란 예외 밖에 쓰는 꾸는 현재
  맘에 곁에 잘가 회의 자료 공유 확인 진행 작업 문제 기능 설정 화면 내용 결과 부분 경우 정도 필요 가능 사용 추가 수정 삭제 완료 시작 연결
  선택 입력 출력 변환 자동 기본 지원 모델 음성 인식 번역 요약 기록 사전 서버 파일 카톡 월드 폰트 인증 정책 포럼 발표 준비 문의
`)

/** What a word typed in English mode writes in Korean mode; null when that is nothing. */
export function detectLatinTypedHangul(word: string, words: WordKnowledge): LayoutReading | null {
  // In English "zzz" is a sleeper.
  const isLaughter = /^([zgbn])\1{2,7}$/.test(word)
  if (isLaughter || CHAT_INITIALS.has(word)) return { text: latinToHangul(word).text, evidence: isLaughter ? 2 : 0 }
  const [, digits = '', letters = ''] = /^(\d+)([A-Za-z]+)$/.exec(word) ?? []
  if (digits) return readAfterNumber(digits, letters, words)
  const [, begun = '', latin = ''] = /^([가-힣]+)([A-Za-z]+)$/.exec(word) ?? []
  if (begun) return continueHangul(begun, latin, words)
  if (!/^[A-Za-z]{2,}$/.test(word) || word === word.toUpperCase()) return null

  const keys = normalizeLingeringShift(word)
  const hangul = (keys && readCleanly(keys)) ?? ''
  const isKorean = words.isKorean(hangul)
  const isWholeKorean = words.isWholeKorean(hangul)
  // "solverjs" and "payrollsdk" end like Korean words.
  const name = word.replace(/(?<=.{5})(?:js|sdk)$/, '')
  // 설명 and 했다 are "tjfaud" and "goTek", which can be taken apart into foreign words.
  const isLatin = isWholeKorean ? words.isWholeLatin(name) : words.isLatin(name)
  if (isLatin || ENGLISH_MISSPELLINGS.has(word.toLowerCase())) {
    return isKorean ? { text: hangul, evidence: 0 } : null
  }
  // "TMdms" could be 쓰은 as well.
  const mixed = isKorean || (hangul && keys === word) ? null : splitMixedWord(word, words)
  if (mixed) {
    // Two keys end words of many languages.
    const ending = hangulToLatin(mixed.replace(/^[A-Za-z]+/, ''))
    return { text: mixed, evidence: ending.length > 2 && PARTICLE_KEYS.has(ending) ? ENOUGH_EVIDENCE : 2 }
  }
  if (!hangul) return null
  if (CORE_KOREAN_WORDS.has(hangul)) return { text: hangul, evidence: ENOUGH_EVIDENCE }
  // "didirkan" is 야야가무, which is no word as a whole.
  if (!isWholeKorean) return { text: hangul, evidence: isKorean ? 2 : 0 }
  // Nobody can say "tkdxo", which is 상태. Short ones such as "spdy" may be abbreviations.
  const isNoName = word.length > LONGEST_ABBREVIATION && looksUnpronounceableLatin(word)
  return { text: hangul, evidence: isNoName ? ENOUGH_EVIDENCE : hangul.length }
}

/** Many programs, and people, begin a sentence with a capital: then it was no Shift for a Korean letter. */
export function readSentenceStart(word: string, words: WordKnowledge): LayoutReading | null {
  const asTyped = detectLatinTypedHangul(word, words)
  if (!/^[A-Z][a-z]/.test(word) || (asTyped && words.isWholeKorean(asTyped.text))) return asTyped
  const plain = detectLatinTypedHangul(word.charAt(0).toLowerCase() + word.slice(1), words)
  if (!plain || !words.isKorean(plain.text)) return asTyped
  // "Thsu" is rather a name than 소녀.
  const isMaybeName = words.isLatin(word) || (plain.text.length < 3 && !looksUnpronounceableLatin(word))
  return isMaybeName ? { text: plain.text, evidence: 0 } : plain
}

/** 에, 은, 는, 을, 로, 으로 and 도, as in 10:30에; 5dl is a measure. */
const AFTER_NUMBER = /^(?:dp|dms|sms|dmf|fh|dmfh|eh)$/

function readAfterNumber(digits: string, letters: string, { isKorean }: WordKnowledge): LayoutReading | null {
  const counter = KOREAN_COUNTER_KEYS.get(letters) ?? (AFTER_NUMBER.test(letters) && latinToHangul(letters).text)
  if (counter) return { text: digits + counter, evidence: 2 }
  const hangul = readCleanly(letters, 2)
  return hangul && isKorean(hangul) ? { text: digits + hangul, evidence: ENOUGH_EVIDENCE } : null
}

/** The keys after the last syllable may still belong to it. */
function continueHangul(begun: string, latin: string, { isKorean, isLatin }: WordKnowledge): LayoutReading | null {
  const keys = normalizeLingeringShift(latin)
  if (keys === null || (latin.length > 1 && isLatin(latin) && !readParticle(keys))) return null
  const whole = readCleanly(hangulToLatin(begun) + keys)
  return whole && isKorean(whole) ? { text: whole, evidence: ENOUGH_EVIDENCE } : null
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
