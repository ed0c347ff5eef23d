import { finalSoundOfAcronym, finalSoundOfHangul, particleAgrees } from '../hangul/final-sound.ts'
import { isAllValidSyllables, LOOSE_JAMO } from '../hangul/jamo.ts'
import { hangulToLatin } from '../hangul/two-set-keyboard.ts'
import { isCommonHangulSyllable } from './common-syllables.ts'
import { findFuzzyEnglishForLooseJamo, isCommonEnglishWord, looksPronounceableLatin } from './english-lexicon.ts'
import { COMMON_TECH_ACRONYMS } from './english-words.ts'
import { isChatJamo, isDrawnOut } from './jamo-noise.ts'
import { readParticle } from './key-reading.ts'
import { ENOUGH_EVIDENCE, type LayoutReading } from './layout-reading.ts'
import { fixKnownMisspelling } from './misspellings.ts'
import type { WordKnowledge } from './word-knowledge.ts'
import { wordList } from './word-list.ts'

const CONSONANTS = /^[ㄱ-ㅎ]+$/
/** ㅈㅅ and ㅁㅊㄷ are the initials of a phrase. */
const SHORT_JAMO = /^(?:[ㄱ-ㅎ]{1,3}|[ㅏ-ㅣ])$/
/** Always written in capitals, as GPU and its like are not. Those of a trade or a country are in no dictionary. */
const ACRONYMS = wordList(`
  AI UI UX DB PC TV ID IP OS PR CI VM PM PO HR IR DM MD PD VP BM
  KTX SRT GTX SUV CCTV OTT LED LCD OLED GPS DNA RNA PCR MRI EEG ECG CEO CTO CFO COO NDA MOU ESG IPO GDP FTA OECD
  KBS MBC SBS JTBC EBS KAIST ETRI KIST GIST UNIST IEEE ACM SCI SCIE KCI IRB RFP SLA SOP FAQ PPT
  CNN RNN LSTM GPT BERT GAN VAE MLP SVM PCA RMSE MAE MSE PSNR SSIM ROC AUC SNR FFT ADC DAC FPGA MCU PCB IMU UAV SLAM
  OOM SOTA
`)
const isAlwaysCapital = (keys: string) => ACRONYMS.has(keys.toUpperCase())

/** What a word typed in Korean mode writes in English mode; null when that is nothing. */
export function detectHangulTypedLatin(word: string, words: WordKnowledge): LayoutReading | null {
  const [, latin = '', hangul = ''] = /^([A-Za-z][A-Za-z']*)([가-힣\u3131-\u318e]+)$/.exec(word) ?? []
  if (latin) return continueLatin(latin, hangul, words)
  if (!/^['\u2019]*[가-힣\u3131-\u318e][가-힣\u3131-\u318e'\u2019]*$/.test(word)) return null
  // ㅋㅋ, ㄷㄷㄷ, ㅇㄷㅇㄷ
  if (isChatJamo(word) || /^([\u3131-\u3163]{1,2})\1+$/.test(word)) return null

  const keys = withUsualCapitals(hangulToLatin(word).replaceAll('\u2019', "'"))
  if (!/^[A-Za-z']+$/.test(keys)) return null
  // Who writes RAM with Shift means it so; "Rest" may begin a sentence.
  const isShifted = /[A-Z]/.test(keys) && COMMON_TECH_ACRONYMS.has(keys.toLowerCase()) && !isCommonEnglishWord(keys)
  const isAcronym = isShifted || isAlwaysCapital(keys)
  const isCommon = isCommonEnglishWord(keys)
  if (!isAcronym && (words.isKorean(word) || (isDrawnOut(word) && !isCommon) || SHORT_JAMO.test(word))) {
    // ㅅㅁㅎ is "tag" as well.
    const isEnglish = isCommon || (word.length === 3 && words.isEnglish(keys))
    return isEnglish ? { text: keys, evidence: 0 } : null
  }
  // "serverdp" could be a compound of some language.
  const mixed = isAcronym || words.isWholeLatin(keys) ? null : splitAtKorean(word, words)
  if (mixed) return { text: mixed, evidence: ENOUGH_EVIDENCE }
  if (isAcronym || words.isLatin(keys)) {
    const text = isAcronym ? keys.toUpperCase() : (splitCommonWords(keys, words) ?? keys)
    return { text, evidence: evidenceOf(word, keys) }
  }
  if (!LOOSE_JAMO.test(word)) return null
  const repaired = CONSONANTS.test(word) ? null : (fixKnownMisspelling(keys) ?? findFuzzyEnglishForLooseJamo(keys))
  if (repaired) return { text: keys, evidence: 0, repaired }
  // "ㅑㅆ는" is "IT는", which no dictionary has.
  const [, acronym = '', ending = ''] = /^([\u3131-\u3163]{2,4})([가-힣]+)$/.exec(word) ?? []
  if (readParticle(hangulToLatin(ending))) return { text: hangulToLatin(acronym).toUpperCase() + ending, evidence: 0 }
  return looksPronounceableLatin(keys) ? { text: keys, evidence: 0 } : null
}

/** No part of compounds such as "filesystem". */
const STANDS_ALONE = /^(?:hello|thanks?|please|sorry|you|your|the|this|that|and|are|have|with)$/

/** "helloworld" is no word, but two without their blank. */
function splitCommonWords(keys: string, { isEnglish }: WordKnowledge): string | null {
  if (isEnglish(keys)) return null
  for (let length = 3; length <= keys.length - 3; length += 1) {
    const parts = [keys.slice(0, length), keys.slice(length)]
    if (parts.every(isCommonEnglishWord) && parts.some((part) => STANDS_ALONE.test(part))) return parts.join(' ')
  }
  return null
}

function evidenceOf(word: string, keys: string): number {
  if (LOOSE_JAMO.test(word) && !SHORT_JAMO.test(word)) return ENOUGH_EVIDENCE
  // Names and new words look like this as well.
  return keys.length > 2 && isCommonEnglishWord(keys) ? ENOUGH_EVIDENCE : 0
}

/** Korean mode keeps Shift only for some letters: when all of those had it, the word was written in capitals. */
function withUsualCapitals(keys: string): string {
  // The first may have it alone, as in "Thanks", but not in "PDF".
  const isCapital = /^(?:.+[QWERTOP]|[QWRTP][bcdfgjkmnpqtvxz])/.test(keys) && !/[qwertop]/.test(keys)
  if (isCapital) return keys.toUpperCase()
  return keys.charAt(0).replace(/^i$/, /^i(?:'|$)/.test(keys) ? 'I' : 'i') + keys.slice(1).toLowerCase()
}

/** The word was corrected while it was being typed, and went on in Korean mode. */
function continueLatin(latin: string, hangul: string, { isEnglish, isKorean }: WordKnowledge): LayoutReading | null {
  const joined = latin + hangulToLatin(hangul)
  const isMeant = isChatJamo(hangul) || isKorean(hangul)
  return isCommonEnglishWord(joined) || (!isMeant && isEnglish(joined))
    ? { text: joined, evidence: ENOUGH_EVIDENCE }
    : null
}

/** English with a Korean ending or word behind or before it, of which only the English was typed in the wrong mode. */
function splitAtKorean(word: string, words: WordKnowledge): string | null {
  for (let length = word.length - 1; length >= 1; length -= 1) {
    const [before, after] = [word.slice(0, length), word.slice(length)]
    if (!LOOSE_JAMO.test(after)) {
      const english = readEnglishBefore(before, after, words)
      if (english) return english + after
    }
    if (length > 1 && !LOOSE_JAMO.test(before) && LOOSE_JAMO.test(after.charAt(0)) && words.isKorean(before)) {
      const keys = hangulToLatin(after)
      if (keys.length > 2 && !isChatJamo(after) && words.isLatin(keys)) return before + keys
    }
  }
  return null
}

function readEnglishBefore(typed: string, korean: string, { isLatin, isKorean }: WordKnowledge): string | null {
  const keys = withUsualCapitals(hangulToLatin(typed))
  const isAcronym = COMMON_TECH_ACRONYMS.has(keys.toLowerCase()) || isAlwaysCapital(keys)
  if (!isAcronym && (keys.length < 3 || !isLatin(keys))) return null
  const particle = readParticle(hangulToLatin(korean))
  if (!particle && !(korean.length > 1 && isKorean(korean))) return null
  if (CONSONANTS.test(typed) && typed.length < 3) return null
  if (isAllValidSyllables(typed, isCommonHangulSyllable)) {
    // 눈를 is no Korean, for it would be 눈을.
    const sound = finalSoundOfHangul(typed)
    const isWrong = particle && sound && particleAgrees(particle, sound) === false
    if (!isAcronym || !isWrong || particleAgrees(particle, finalSoundOfAcronym(keys)) === false) return null
  }
  return isAcronym ? keys.toUpperCase() : keys
}
