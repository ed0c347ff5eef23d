import { monthsIn } from '../../shared/dictation/unsaid-numbers.ts'
import { searchWords } from '../../shared/knowledge/search-words.ts'
import { knownLanguageOf } from '../../shared/language/text-language.ts'
import { LOCALE_CODES } from '../../shared/texts/lookup.ts'

interface NamedTime {
  unit: 'day' | 'week' | 'month' | 'year'
  /** Of units from now. */
  distance: number
  name: string
  /** Its first word, as far as it always stays. */
  beginning: string
}

const namedTimes = new Map<string, NamedTime[]>()

/**
 * How documents write the days that a question means by "last month", "지난주" or "im März", as words that follow each other in the
 * search index. None where it names no such time.
 */
export function datesMeantBy(question: string, now = new Date()): string[] {
  const text = question.normalize('NFC').toLowerCase().replaceAll('저번', '지난')
  // "Hier" is yesterday in French only. What looks Chinese may be Japanese, as "先月".
  const known = LOCALE_CODES.find((locale) => locale === knownLanguageOf(text) && locale !== 'zh')
  const time = findTime(text, known ? [known] : LOCALE_CODES)
  const [year, month, today] = [now.getFullYear(), now.getMonth(), now.getDate()]
  if (!time) {
    const [named = ''] = /\d{1,2}(?=\s?[월月])|(?<=tháng )\d{1,2}/.exec(text) ?? monthsIn(text).map(String)
    return named ? waysToWriteMonth(new Date(year, Number(named) - 1, 1)) : []
  }
  const { unit, distance } = time
  if (unit === 'year') return [String(year + distance)]
  if (unit === 'month') return waysToWriteMonth(new Date(year, month + distance, 1))
  const monday = today - ((now.getDay() + 6) % 7)
  const days = unit === 'day' ? [today + distance] : Array.from({ length: 7 }, (_, day) => monday + 7 * distance + day)
  return waysToWriteDays(days.map((day) => new Date(year, month, day)))
}

function findTime(text: string, locales: readonly string[]): NamedTime | undefined {
  for (const locale of locales) {
    const time = timesIn(locale).find(({ name, beginning }) => text.includes(beginning) && inAnyForm(name).test(text))
    if (time) return time
  }
}

function timesIn(locale: string): NamedTime[] {
  const known = namedTimes.get(locale)
  if (known) return known
  const format = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' })
  const times = (['day', 'week', 'month', 'year'] as const).flatMap((unit) =>
    [-2, -1, 0, 1].map((distance) => {
      const name = format.format(distance, unit).toLowerCase()
      return { unit, distance, name, beginning: (tellingWords(name)[0] ?? name).slice(0, /[가-힣]/.test(name) ? 1 : 3) }
    }),
  )
  namedTimes.set(locale, times)
  return times
}

/** "La semana pasada" without its article. */
function tellingWords(name: string): string[] {
  const words = name.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  return words.length > 1 ? words.filter((word) => word.length > 2 || /[^a-zà-ÿ]/.test(word)) : words
}

/** "Letzte Woche" also in "letzter Woche", and "지난주" as "지난 주". */
function inAnyForm(name: string): RegExp {
  const words = tellingWords(name).map((word) => {
    if (/\p{Script=Hangul}/u.test(word)) return word.length > 2 ? [...word].join('\\s?') : word
    const ending = /\p{Script=Cyrillic}/u.test(word) ? 2 : 1
    return word.length > 4 && !/\p{Script=Thai}/u.test(word) ? `${word.slice(0, -ending)}\\p{L}{0,3}(?!\\p{L})` : word
  })
  const start = /^[\p{Script=Han}\p{Script=Thai}]/u.test(name) ? '' : '(?<![\\p{L}\\p{N}])'
  return new RegExp(`${start}${words.join("[\\s’']*")}`, 'u')
}

function waysToWriteDays(days: readonly Date[]): string[] {
  const inWords = [...LOCALE_CODES, 'en-GB'].flatMap((locale) => write(days, locale, { month: 'long', day: 'numeric' }))
  const inNumbers = ['ko', 'de', 'en'].flatMap((locale) =>
    (['numeric', '2-digit'] as const).flatMap((digits) =>
      write(days, locale, { year: 'numeric', month: digits, day: digits }),
    ),
  )
  return [...new Set([...inWords, ...inNumbers])]
}

function waysToWriteMonth(first: Date): string[] {
  const [year, month] = [first.getFullYear(), first.getMonth() + 1]
  const names = LOCALE_CODES.flatMap((locale) => [
    ...write([first], locale, { month: 'long' }),
    // Russian bends it beside a day.
    ...write([first], locale, { month: 'long', day: 'numeric' }).map((date) => date.replace(/^1 | 1$/, '')),
  ])
  // "May" is a verb as well.
  const telling = names.flatMap((name) =>
    name === 'may' ? Array.from({ length: 31 }, (_, day) => [`may ${day + 1}`, `${day + 1} may`]).flat() : name,
  )
  return [...new Set([...telling, `${year} ${month}`, `${month} ${year}`, `${year} 0${month}`, `0${month} ${year}`])]
}

function write(dates: readonly Date[], locale: string, options: Intl.DateTimeFormatOptions): string[] {
  const format = new Intl.DateTimeFormat(locale, options)
  return dates.map((date) => searchWords(format.format(date)).join(' '))
}
