import { textLanguageOf } from '../language/text-language.ts'
import { isNumberWord } from './spoken-numbers.ts'

export function isSameWording(one: string, other: string): boolean {
  return lettersOf(one) === lettersOf(other)
}

export function lettersOf(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '')
}

/** A word; or a character of a script that parts no words, or changes their ends, known by those beside it. */
export interface Unit {
  keys: readonly string[]
  weight: number
}

const UNPARTED = '\\p{Script=Hangul}\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}ー'
const WORD = new RegExp(`[${UNPARTED}]\\p{M}*|(?:(?![${UNPARTED}])[\\p{L}\\p{M}])+`, 'gu')
const IS_UNPARTED = new RegExp(`^[${UNPARTED}]`, 'u')
/** Said in passing; whoever polishes leaves them out. */
const PASSING =
  /^(?:u[hm]+|hey|please|the(?:y|ir|re|m|se)|erm?|hmm+|oh|ah|well|like|just|you|know|mean|so|okay|ok|yeah|basically|actually|really|kind|sort|of|maybe|a|an|the|that|and|do|does|did|don|doesn|didn|is|isn|are|aren|am|was|were|be|been|have|has|hasn|haven|had|gonna|going|to|it|any\w*|ahm?|also|halt|eben|euh|ben|pues|eh|este|ne|ну|вот|общем)$/

const KOREAN_PASSING = /(?<!\p{L})(?:어+|음+|아|그|그니까|그러니까|그래서|근데|뭐|막|좀|저기|이제|혹시|진짜)(?!\p{L})/gu

export function unitsOf(text: string): Unit[] {
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/['’]\p{L}*/gu, '')
      .replace(KOREAN_PASSING, '')
      .match(WORD) ?? []
  return words.map((word, index) => {
    if (IS_UNPARTED.test(word)) {
      const keys = [`${words[index - 1]}${word}`, `${word}${words[index + 1]}`]
      return { keys, weight: isNumberWord(word) ? 0 : 0.6 }
    }
    const plain = word.normalize('NFD').replace(/\p{M}/gu, '')
    return {
      keys: [plain.slice(0, 4)],
      weight: PASSING.test(plain) || isNumberWord(plain) ? 0 : plain.length > 3 ? 2 : 1,
    }
  })
}

export function keysOf(units: readonly Unit[]): ReadonlySet<string> {
  return new Set(units.flatMap(({ keys }) => keys))
}

/** How much of a text another one has, and the most that it lacks in one piece. */
export function compareUnits(
  units: readonly Unit[],
  known: ReadonlySet<string>,
): { share: number; longestGap: number } {
  let all = 0
  let found = 0
  let gap = 0
  let longestGap = 0
  for (const { keys, weight } of units) {
    const isKnown = keys.some((key) => known.has(key))
    all += weight
    if (isKnown) found += weight
    if (weight > 0) gap = isKnown ? 0 : gap + weight
    longestGap = Math.max(longestGap, gap)
  }
  return { share: all === 0 ? 1 : found / all, longestGap }
}

/** What grammar asks for, or another spelling of a word that was said. */
const GRAMMAR =
  /^(?:because|whether|going|there|their|these|those|this|that|than|then|them|they|have|having|been|being|would|will|could|should|were|with|from|into|about|around|which|what|when|where|while|since|until|otherwise|someone|anyone|everyone|anything|something|cannot|doesn|didn|haven|hasn|weren|wasn|aren|also|such|some|more|most|much|many|fewer|less|very|quot\w*|without|want|wants|number|please|used|using|here)$/

/** "Held" for "moved", "tomatoes" for "potatoes": a word that nobody said, and that resembles none. */
export function hasForeignWords(said: string, text: string): boolean {
  const [before, after] = [latinWords(said), latinWords(text)]
  const stem = (word: string) => word.slice(0, 4)
  const [known, kept] = [new Set(before.map(stem)), new Set(after.map(stem))]
  const lost = [...new Set(before)].filter((word) => !kept.has(stem(word)))
  const joined = before.join('')
  const foreign = after.filter(
    (word) =>
      word.length > 3 &&
      !known.has(stem(word)) &&
      !GRAMMAR.test(word) &&
      !isNumberWord(word) &&
      !joined.includes(word) &&
      !lost.some((other) => resembles(word, other)),
  )
  // Of other languages the words that grammar asks for aren't known here.
  const most = textLanguageOf(said) === 'en' ? before.length / 50 : 1 + before.length / 10
  return foreign.length > most || hasForeignWeekday(said.toLowerCase(), text.toLowerCase())
}

export function latinWords(text: string): string[] {
  return (
    text
      .toLowerCase()
      .replace(/['’]\p{L}*/gu, '')
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .match(/\p{Script=Latin}+/gu) ?? []
  )
}

function resembles(word: string, other: string): boolean {
  return word[0] === other[0] && Math.abs(word.length - other.length) < 4
}

let weekdays: string[] | undefined

/** As easily mistaken as numbers, and as bad. */
function hasForeignWeekday(said: string, text: string): boolean {
  weekdays ??= ['en', 'ko', 'ja', 'zh', 'de', 'fr', 'es', 'pt', 'ru', 'vi', 'th'].flatMap((language) => {
    const format = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
    return Array.from({ length: 7 }, (_, day) => format.format(day * 86_400_000).toLowerCase())
  })
  return weekdays.some((day) => text.includes(day) && !said.includes(day))
}
