/** How likely each language is, by its code. */
export type Likelihoods = Record<string, number>

export interface Sound {
  likelihoods: Likelihoods
  seconds: number
}

export interface LanguageFound {
  language: string
  certainty: number
}

/** What Whisper learnt most of. It takes unclear speech for any of the others. */
const COMMON = 'en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi'.split(' ')

/**
 * How likely a language is before anything is heard, compared with a common one: measured with several voices and
 * people. English is on everybody's list, and short words of many languages sound like it.
 */
const EXPECTATION = { latest: 80, program: 40, own: 10, english: 2, common: 1, rare: 0.3 }
/** How likely Whisper is to be quite wrong about one second of sound; about two it is half as likely. */
const DOUBT = 0.02

/** The likeliest language of sounds that are all in one, by a person whose own ones are given, the program's first. */
export function chooseLanguage(sounds: Sound[], own: string[], latest?: string): string {
  const expectationOf = (language: string) => {
    if (language === latest) return EXPECTATION.latest
    if (language === own[0]) return EXPECTATION.program
    if (language === 'en') return EXPECTATION.english
    if (own.includes(language)) return EXPECTATION.own
    return COMMON.includes(language) ? EXPECTATION.common : EXPECTATION.rare
  }
  const weigh = (language: string) =>
    sounds.reduce(
      (weight, { likelihoods, seconds }) => weight * ((likelihoods[language] ?? 0) + DOUBT / seconds),
      expectationOf(language),
    )
  const candidates = [...own, ...sounds.flatMap(({ likelihoods }) => Object.keys(likelihoods))]
  return candidates.reduce((best, other) => (weigh(other) > weigh(best) ? other : best), latest ?? own[0] ?? 'en')
}

/** Less, or what is less certain, says nothing about the next words. */
const LEAST_SECONDS = 1
const LEAST_CERTAINTY = 0.5
let latest: string | undefined

export function rememberLanguage(language: string): void {
  latest = language
}

/** Tells the languages of a recording's parts. Its first words are expected in the language of the rest. */
export function findLanguages<Part extends Sound>(parts: Part[], own: string[], isPartial = false) {
  let before = parts.length > 1 ? chooseLanguage(parts, own, latest) : latest
  const found = parts.map((part): Part & LanguageFound => {
    const language = chooseLanguage([part], own, before)
    const certainty = part.likelihoods[language] ?? 0
    if (part.seconds >= LEAST_SECONDS && certainty > LEAST_CERTAINTY) before = language
    return { ...part, language, certainty }
  })
  // The words of a preview are heard again.
  if (!isPartial && before) rememberLanguage(before)
  return found
}
