import { knownLanguageOf } from '../language/text-language.ts'
import { withWideMarks } from '../speech/sentences.ts'

/**
 * Takes out what a voice lets slip and nobody means: hesitation, a word said twice, a number taken back at once.
 * What a person may have meant stays, also where it rarely is meant. The language is the recogniser's: "en",
 * "en_us" or "english", as each provider names it, and "auto" when it doesn't tell.
 */
export function cleanDictatedText(text: string, language = 'auto'): string {
  const input = text.trim()
  if (input === '') return text

  let cleaned = input
  for (const [pattern, written] of KOREAN_SLIPS) cleaned = cleaned.replace(pattern, written)
  // "Um" by itself would speak for Portuguese.
  const spoken = language === 'auto' ? knownLanguageOf(input.replace(/\bum\b/gi, '')) : language
  const hasEnglish = KOREAN_OR_ENGLISH.test(spoken ?? '')
  cleaned = withoutSounds(cleaned, hasEnglish ? `${SOUNDS}|${ENGLISH_SOUNDS}` : SOUNDS)
  cleaned = withWideMarks(cleaned, language)
  if (hasEnglish) for (const [pattern, written] of ENGLISH_SLIPS) cleaned = cleaned.replace(pattern, written)
  // The test spares long texts without spaces a search that backtracks at every character.
  if (cleaned.includes('타이핑하면')) {
    cleaned = cleaned.replace(REPEATED_TYPING, (_match, typed: string, tongue = '') => `${typed} ${tongue}타이핑하면`)
  }
  // Other blanks belong to the text, as before the question mark in French.
  return cleaned.replace(/[ \t\r\n]+/g, ' ').trim() || input
}

const KOREAN_OR_ENGLISH = /^(?:ko|kor|korean|en|eng|english)(?![a-z])/i
const TAKEN_BACK = '(?:아\\s+아니|어\\s+아니|아니아니|아니\\s+잠깐만?)'
const DAY = '(?:그제|어제|오늘|내일|모레|글피|[월화수목금토일]요일)'
const DIGITS = '[\\d,.일이삼사오육칠팔구십백천만억]+'
const NUMBER = `(?:${DIGITS}|한|두|세|네|다섯|여섯|일곱|여덟|아홉|열|열한|열두|스무)`
const COUNTED = '(시|분|초|일|월|년|원|개|명|번|층|장|권|살|잔|호|퍼센트|%)'

const KOREAN_SLIPS: readonly (readonly [RegExp, string])[] = [
  // "회의 아니 회의가 아니라 미팅" → "미팅"
  [
    /(?<!\S)([가-힣A-Za-z0-9]{1,12})(?:이|가|은|는|을|를|도|로|에서|에)?\s+아니(?:아니)?\s+\1(?:이|가|은|는|을|를|도|로|에서|에)?\s+아니라\s+/g,
    '',
  ],
  // "내일 아 아니 모레" → "모레". Of other words nobody can tell how many were taken back.
  [new RegExp(`(?<!\\S)${DAY}\\s+${TAKEN_BACK}\\s+(?=${DAY})`, 'g'), ''],
  // "두 시 아니 참 세 시" → "세 시". The larger parts of a number would be left over.
  [
    new RegExp(
      `(?<!\\S)(?<!(?<!\\S)${DIGITS}\\s)${NUMBER}\\s?${COUNTED}\\s+(?:${TAKEN_BACK}|아니\\s+참)\\s+(?=${NUMBER}\\s?\\1)`,
      'g',
    ),
    '',
  ],
  // "That" before a word that no "that" can point at.
  [/(?<!\S)그[,.…]*\s+(?=(?:그|그래서|그런데|근데|그러니까)(?!\S))/g, ''],
  [/(?<!\S)(저는|제가|저희는|저희가)\s+\1(?!\S)/g, '$1'],
  [/(?<!\S)([가-힣]*(?<!지)하면|[가-힣]*(?:되|으)면|보면|예를\s들자면)은(?=\s|$|[,.?!])/g, '$1'],
  // 요 before another word points at a place: "도착하거든 요 앞으로 와".
  [/([가-힣]거든)\s+요(?=$|[,.?!])/g, '$1요'],
  // 피씨 may be a family.
  [
    /(?<!\S)피씨(?=(?:가|는|를|에|에서|로|라고|도|만|와|과|의)?(?:\s|$|[,.?!]))(?!\S*\s+(?:가문|집안|문중|종친))/g,
    'PC',
  ],
]

/** Of somebody who looks for words. */
const SOUNDS = '어+|음+|äh+m*|öh+m*|euh+|heu+|э[э-]*эм*|えー+っ?と|เอ่อ+'
/** In other languages these are words: "quero um café", "um 8 Uhr". */
const ENGLISH_SOUNDS = 'uh+m*|um+|erm+|hmm+'

function withoutSounds(text: string, sounds: string): string {
  const small = new RegExp(`(?<![^\\s、。])(?:${sounds})(?:[,.…]*\\s+|、)(?=\\S)`, 'gu')
  // A capital anywhere else begins a name, "Frau Öhm", and a 흠 is a flaw.
  const beginning = new RegExp(`(?<=^|[.?!…]\\s+)(?:${sounds}|흠+)[,.…]+\\s+(\\p{L})`, 'giu')
  return text.replace(small, '').replace(beginning, (_sound, next: string) => next.toUpperCase())
}

const ENGLISH_SLIPS: readonly (readonly [RegExp, string])[] = [
  // Most words may rightly follow themselves: "he had had enough", "the house I live in in Paris", "Bora Bora".
  [/(?<!\S)(?:([Tt]he)(?:\s+the)+|([Aa]n)(?:\s+an)+|([Yy]our)(?:\s+your)+|([Oo]ur)(?:\s+our)+)(?!\S)/g, '$1$2$3$4'],
  [/(?<=^|[.?!]\s)(?:(I)\s+I|(We)\s+we|(They)\s+they|(She)\s+she)(?=\s[a-z])/g, '$1$2$3$4'],
  [/(?<!\S)(?<!\d\s)pc(?=(?:가|는|를|에|에서|로|라고|도|만|와|과|의)?(?:\s|$|[,.?!](?:\s|$)))/g, 'PC'],
]

const REPEATED_TYPING = /([가-힣A-Za-z0-9]+라고)\s+([가-힣]+로\s+)?타이핑을?\s+했을\s+때\s+\1\s+타이핑하면/g
