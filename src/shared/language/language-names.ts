import { languageName } from './text-language.ts'

const LOCALES = 'en ko de fr es pt it ru ja zh vi th'.split(' ')
const LANGUAGES = `${LOCALES.join(' ')} nl pl sv da no nb fi cs sk hu ro el tr uk bg hr ar he hi id ms tl ca la`.split(
  ' ',
)
let codes: Map<string, string> | undefined

/** The English names of languages that a text names in any: "Auf Englisch", "영어로". */
export function languagesNamedIn(text: string): string[] {
  codes ??= new Map(
    LOCALES.flatMap((locale) => {
      const display = new Intl.DisplayNames([locale], { type: 'language' })
      // Russian bends them.
      return LANGUAGES.map((code) => [(display.of(code) ?? code).toLowerCase().replace(/ий$/, ''), code] as const)
    }),
  )
  const lower = text.toLowerCase()
  // "Into French", "ins Französische", "на английском", and neither Brussels nor Gregor.
  const isWord = (name: string) =>
    new RegExp(`(?<![\\p{Script=Latin}\\p{Script=Cyrillic}])${name}(?:e[mnrs]?|a?s?)(?!\\p{Script=Latin})`, 'u').test(
      lower,
    )
  return [
    ...new Set([...codes].flatMap(([name, code]) => (lower.includes(name) && isWord(name) ? languageName(code) : []))),
  ]
}
