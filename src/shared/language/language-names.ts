const LOCALES = 'en ko de fr es pt it ru ja zh vi th'.split(' ')
const LANGUAGES = `${LOCALES.join(' ')} nl pl sv da nb fi cs sk hu ro el tr uk bg hr ar he hi id ms tl ca la`.split(' ')
let names: string[] | undefined

/** "Auf Englisch", "영어로". */
export function namesLanguage(text: string): boolean {
  names ??= LOCALES.flatMap((locale) => {
    const display = new Intl.DisplayNames([locale], { type: 'language' })
    // Russian bends them.
    return LANGUAGES.map((code) => (display.of(code) ?? code).toLowerCase().replace(/ий$/, ''))
  })
  const lower = text.toLowerCase()
  return names.some((name) => lower.includes(name))
}
