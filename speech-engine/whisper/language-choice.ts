/** How likely each language is, by its code. */
export type Likelihoods = Record<string, number>

export interface Sound {
  likelihoods: Likelihoods
  seconds: number
}

export interface LanguageFound {
  language: string
  certainty: number
  /** The next likely one. The words themselves tell which makes more sense: where both are close, and else where the first's don't fit. */
  rival?: { language: string; odds: number; isClose: boolean }
}

/** What Whisper learnt most of. It takes unclear speech for any of the others. */
const COMMON = 'en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi th'.split(' ')

/** The program is at home in Korea: many speak it whatever language their program is in. */
const HOME = 'ko'
/** How likely a language is before anything is heard, compared with a common one: measured with several voices. */
const EXPECTATION = { latest: 25, program: 8, own: 7, home: 5, common: 1, rare: 0.3 }
/** Whisper hears some English in every language, and little else where it is spoken. */
const ENGLISH = 0.3
/**
 * How likely Whisper is to miss a language that is expected in one second of sound; in half of it, four times so.
 * What nobody expects must be heard.
 */
const DOUBT = 0.012
/** A second hearing takes as long as the first: it is for languages that were heard at all, and overcomes no more. */
const LEAST_HEARD = 0.002
const LEAST_ODDS = 1 / 7
/** Less, or what is less certain, says nothing about the next words. */
const LEAST_SECONDS = 1
const LEAST_CERTAINTY = 0.25
/** Single English words rarely fit well, whoever says them. */
const SENTENCE_SECONDS = 2
/** How much more another language must be heard than English, where English was chosen because it is expected. */
const CLEARLY_MORE = 2.5

type Ranking = [language: string, weight: number][]

/**
 * What somebody speaks who hasn't spoken yet. English is the program's for people of any language, and Korean the one
 * that it begins with: only another one was chosen by who speaks it.
 */
const firstLanguage = ([program]: string[]) => (program === 'en' || program === HOME ? undefined : program)

/** The languages of sounds that are all in one, the likeliest first, for a person whose own begin with the program's. */
function rankLanguages(sounds: Sound[], own: string[], latest = firstLanguage(own)): Ranking {
  const isExpected = (language: string) => language === latest || own.includes(language)
  // In words of less than a second, Whisper hears more English and Korean than there is.
  const length = Math.min(
    1,
    sounds.reduce((sum, { seconds }) => sum + seconds, 0),
  )
  const expectationOf = (language: string) => {
    if (language === latest) return EXPECTATION.latest
    if (language === own[0]) return EXPECTATION.program
    if (own.includes(language)) return EXPECTATION.own
    if (language === HOME) return EXPECTATION.home * length
    return COMMON.includes(language) ? EXPECTATION.common : EXPECTATION.rare
  }
  const weigh = (language: string) =>
    sounds.reduce(
      (weight, { likelihoods, seconds }) => {
        // Whisper is surer than it is right: the root leaves the less likely ones a chance.
        const heard = Math.sqrt(likelihoods[language] ?? 0) + (isExpected(language) ? DOUBT / seconds ** 2 : 0)
        // What makes it take one sentence of a voice for another language is in all of them: together they count as one.
        return weight * heard ** (1 / sounds.length)
      },
      expectationOf(language) * (language === 'en' ? ENGLISH * length : 1),
    )
  const candidates = new Set([...own, ...sounds.flatMap(({ likelihoods }) => Object.keys(likelihoods))])
  return [...candidates].map((language): Ranking[0] => [language, weigh(language)]).sort(([, a], [, b]) => b - a)
}

export function chooseLanguage(sound: Sound, own: string[], latest = firstLanguage(own)): LanguageFound {
  const [[language, weight] = ['en', 1], ...others] = rankLanguages([sound], own, latest)
  const shareOf = (other: string) => sound.likelihoods[other] ?? 0
  const certainty = shareOf(language)
  // Whisper finds likely words for any speech in English, as it translates, and in languages that it hardly knows.
  const mayBe = (other: string) =>
    other !== 'en' && (other === latest || ([...own, ...COMMON].includes(other) && shareOf(other) > LEAST_HEARD))
  if (language === 'en') {
    // Its words for another language are rarely fluent, while Korean or Japanese ones are for any.
    const [heard] = Object.keys(sound.likelihoods)
      .filter(mayBe)
      .sort((one, other) => shareOf(other) - shareOf(one))
    if (!heard) return { language, certainty }
    const isClose = shareOf(heard) > Math.max(LEAST_CERTAINTY, CLEARLY_MORE * certainty)
    if (!isClose && sound.seconds < SENTENCE_SECONDS) return { language, certainty }
    const odds = isClose ? 1 : (others.find(([other]) => other === heard)?.[1] ?? 0) / weight
    return { language, certainty, rival: { language: heard, odds, isClose } }
  }
  const [rival, next = 0] = others.find(([other]) => mayBe(other)) ?? []
  const isClose = next / weight > LEAST_ODDS
  if (!rival || [HOME, ...own].includes(language) || !(isClose || rival === latest)) return { language, certainty }
  return { language, certainty, rival: { language: rival, odds: next / weight, isClose } }
}

let latest: string | undefined

export function rememberLanguage(language: string | undefined): void {
  latest = language
}

/** Tells the languages of a recording's parts. Its first words are expected in the language of the rest. */
export function findLanguages<Part extends Sound>(parts: Part[], own: string[], isPartial = false) {
  let before = parts.length > 1 ? rankLanguages(parts, own, latest)[0]?.[0] : latest
  const found = parts.map((part): Part & LanguageFound => {
    const choice = chooseLanguage(part, own, before)
    if (part.seconds >= LEAST_SECONDS && choice.certainty > LEAST_CERTAINTY) before = choice.language
    return { ...part, ...choice }
  })
  // The words of a preview are heard again.
  if (!isPartial && before) rememberLanguage(before)
  return found
}
