/** How likely each language is, by its code. */
export type Likelihoods = Record<string, number>

export interface LanguageFound {
  language: string
  certainty: number
}

/** Another language of the person's must be likelier than not. */
const LEAST_LIKELIHOOD = 0.5
/** With an accent, or in a few words, others than the person's seem almost as likely. */
const LEAST_FOR_UNKNOWN = 0.97
const LEAST_SECONDS_FOR_UNKNOWN = 3
const CERTAIN = 0.99

/**
 * The likeliest of a hundred languages is often wrong for short words and names. So the person's own
 * holds unless the sound speaks clearly for another one.
 */
export function chooseLanguage(likelihoods: Likelihoods, own: string[], seconds: number): LanguageFound {
  const [likeliest = ['en', 0]] = Object.entries(likelihoods).sort(([, one], [, other]) => other - one)
  const isClear = own.includes(likeliest[0])
    ? likeliest[1] > LEAST_LIKELIHOOD
    : likeliest[1] > LEAST_FOR_UNKNOWN && seconds >= LEAST_SECONDS_FOR_UNKNOWN
  const language = isClear || !own[0] ? likeliest[0] : own[0]
  return { language, certainty: likelihoods[language] ?? 0 }
}

const lately: string[] = []

/** Those that a person was lately heard to speak beyond the ones that were known. */
export const latelyHeard = (): readonly string[] => lately

export function rememberLanguage({ language, certainty }: LanguageFound, own: string[]): void {
  if (certainty < CERTAIN || own.includes(language) || lately.includes(language)) return
  lately.unshift(language)
  lately.length = Math.min(lately.length, 2)
}
