/** How likely each language is, by its code. */
export type Likelihoods = Record<string, number>

export interface LanguageFound {
  language: string
  certainty: number
}

/** Another language of the person's must be likelier than not. */
const LEAST_LIKELIHOOD = 0.5
/** "Sí", "Sim" and "Perfeito" sound like English to Whisper; short words of these languages never do. */
const UNLIKE_ENGLISH = ['ko', 'ja', 'zh']
const SHORT_SECONDS = 1
const LEAST_FOR_SHORT = 0.9
/** With an accent, or in a few words, others than the person's seem almost as likely. */
const LEAST_FOR_UNKNOWN = 0.98
const LEAST_SECONDS_FOR_UNKNOWN = 3

/**
 * The likeliest of a hundred languages is often wrong for short words and names. So the person's own
 * holds unless the sound speaks clearly for another one. What they spoke last is as much their own.
 */
export function chooseLanguage(
  likelihoods: Likelihoods,
  own: string[],
  seconds: number,
  latest = own[0],
): LanguageFound {
  const likelihoodOf = (language = '') => likelihoods[language] ?? 0
  const [likeliest = 'en'] = Object.keys(likelihoods).sort((one, other) => likelihoodOf(other) - likelihoodOf(one))
  const isExpected = likeliest === own[0] || likeliest === latest
  const mayMislead = seconds < SHORT_SECONDS && !isExpected && !UNLIKE_ENGLISH.includes(latest ?? '')
  const isClear = own.includes(likeliest)
    ? likelihoodOf(likeliest) > (mayMislead ? LEAST_FOR_SHORT : LEAST_LIKELIHOOD)
    : likelihoodOf(likeliest) > LEAST_FOR_UNKNOWN && seconds >= LEAST_SECONDS_FOR_UNKNOWN
  const expected = likelihoodOf(latest) > likelihoodOf(own[0]) ? latest : own[0]
  const language = isClear || !expected ? likeliest : expected
  return { language, certainty: likelihoodOf(language) }
}

const CERTAIN = 0.99
const LEAST_SECONDS_FOR_LATEST = 2
const lately: string[] = []
let latest: string | undefined

/** Reckons with what was lately heard, and remembers what is heard now. */
export function findLanguage(likelihoods: Likelihoods, languages: string[], seconds: number): LanguageFound {
  const own = [...languages, ...lately.filter((language) => !languages.includes(language))]
  const found = chooseLanguage(likelihoods, own, seconds, own.includes(latest ?? '') ? latest : undefined)
  const isOwn = own.includes(found.language)
  if (seconds < LEAST_SECONDS_FOR_LATEST || found.certainty < (isOwn ? LEAST_LIKELIHOOD : CERTAIN)) return found
  latest = found.language
  if (!isOwn) {
    lately.unshift(latest)
    lately.length = Math.min(lately.length, 2)
  }
  return found
}
