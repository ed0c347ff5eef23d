/** The names that translation prompts use, by interface language. */
const LOCALE_LANGUAGE_NAMES: Readonly<Record<string, string>> = {
  ko: 'Korean',
  en: 'English',
  ja: 'Japanese',
  zh: 'Chinese (Simplified)',
  'zh-TW': 'Chinese (Traditional)',
  es: 'Spanish',
  fr: 'French',
  de: 'German',
  pt: 'Portuguese',
  ru: 'Russian',
  th: 'Thai',
  vi: 'Vietnamese',
}

type Script = readonly (readonly [first: number, last: number])[]

const HANGUL: Script = [
  [0xac00, 0xd7a3],
  [0x1100, 0x11ff],
]
const KANA: Script = [[0x3040, 0x30ff]]
const HAN: Script = [
  [0x4e00, 0x9fff],
  [0x3400, 0x4dbf],
]
const CYRILLIC: Script = [[0x0400, 0x04ff]]
const THAI: Script = [[0x0e00, 0x0e7f]]
const LATIN: Script = [
  [0x41, 0x5a],
  [0x61, 0x7a],
  [0xc0, 0x24f],
]

/** The share of the text's letters that pass the test; 0 without letters. */
function scriptShare(text: string, test: (codePoint: number) => boolean): number {
  const letters = text.match(/\p{L}/gu) ?? []
  if (letters.length === 0) return 0
  return letters.filter((letter) => test(letter.codePointAt(0) as number)).length / letters.length
}

/** Whether a text already looks written in the script of an interface language. */
function looksLikeLocale(text: string, locale: string): boolean {
  const share = (script: Script) =>
    scriptShare(text, (codePoint) => script.some(([first, last]) => codePoint >= first && codePoint <= last))
  switch (locale) {
    case 'ko':
      return share(HANGUL) >= 0.3
    case 'ja':
      return share(KANA) >= 0.15
    case 'zh':
    case 'zh-TW':
      return share(HAN) >= 0.5 && share(KANA) < 0.05
    case 'ru':
      return share(CYRILLIC) >= 0.5
    case 'th':
      return share(THAI) >= 0.5
    default:
      return share(LATIN) >= 0.7
  }
}

/** Foreign text goes into the user's language, the user's own into the configured one. */
export function pickTranslationTarget(text: string, appLocale: string, configuredTarget: string): string {
  const own = Object.hasOwn(LOCALE_LANGUAGE_NAMES, appLocale) ? LOCALE_LANGUAGE_NAMES[appLocale] : undefined
  return own === undefined || looksLikeLocale(text, appLocale) ? configuredTarget : own
}
