import { monthsIn, numbersSaid } from '../../shared/dictation/unsaid-numbers.ts'
import { searchWords } from '../../shared/knowledge/search-words.ts'
import { knownLanguageOf } from '../../shared/language/text-language.ts'
import { LOCALE_CODES } from '../../shared/texts/lookup.ts'

interface NamedTime {
  unit: 'day' | 'week' | 'month' | 'year' | 'weekday'
  /** Of units from now; of a weekday from Sunday. */
  distance: number
  name: string
  /** Its first word, as far as it always stays. */
  beginning: string
}

const namedTimes = new Map<string, NamedTime[]>()

/** Other ways to say what `Intl` has one name for. */
const OTHER_NAMES: readonly (readonly [said: RegExp, name: string])[] = [
  [/day before yesterday/g, '2 days ago'],
  [/last night/g, 'yesterday'],
  [/(?<=\d)(?:st|nd|rd|th)(?: of)?(?!\p{L})/gu, ''],
  [/(?:vergangene|vorige)(?=[nmrs]? )/g, 'letzte'],
  [/(?<=tag)(?:morgen|vormittag|mittag|nachmittag|abend|nacht)(?!\p{L})/gu, ''],
  [/(?<=semaine |mois )passée?/g, 'dernière'],
  [/antes de ayer/g, 'anteayer'],
  [/anoche/g, 'ayer'],
  [/últim[ao] (semana|mês)/g, '$1 passada'],
  [/(?<= (?:[nd]?a|última|próxima) )(segunda|terça|quarta|quinta|sexta)(?!-| feira)/g, '$1-feira'],
  [/저번/g, '지난'],
  [/지지난 ?주/g, '2주 전'],
  [/지지난 ?달/g, '2개월 전'],
  [/그제(?!서|야)/g, '그저께'],
  [/어젯밤/g, '어제'],
  [/이틀(?= ?전)/g, '2일'],
  [/사흘(?= ?전)/g, '3일'],
  [/나흘(?= ?전)/g, '4일'],
  [/열흘(?= ?전)/g, '10일'],
  [/おととい/g, '一昨日'],
  [/きのう|昨夜|昨晩/g, '昨日'],
  [/先々週/g, '2週間前'],
  [/先々月/g, '2か月前'],
  [/曜(?!日)/g, '曜日'],
  [/昨晚/g, '昨天'],
  [/[个個]?(?:星期|[礼禮]拜)/g, '周'],
  [/[这這](?=[周週])/g, '本'],
  [/อาทิตย์(?=ที่แล้ว|ก่อน|นี้|หน้า)/g, 'สัปดาห์'],
  [/tháng ba(?!\p{L})/gu, 'tháng 3'],
  [/tháng năm(?!\p{L})/gu, 'tháng 5'],
  ...['hai', 'ba', 'tư', 'năm', 'sáu', 'bảy'].map(
    (day, index) => [new RegExp(`thứ ${index + 2}(?!\\d)`, 'g'), `thứ ${day}`] as const,
  ),
]

const BEFORE_COUNT = 'vor|hace|há|faz|il y a'
const AFTER_COUNT = 'ago|atrás|назад|전|前|ก่อน|ที่แล้ว|ที่ผ่านมา|trước'
const MAY_COUNT = new RegExp(`${BEFORE_COUNT}|${AFTER_COUNT}`)
/** "Three days ago" in all languages. */
const COUNTED_TIMES = (
  [
    ['week', 'weeks?|wochen?|semaines?|semanas?|недел[юиь]|주일?|週間?|周|สัปดาห์|อาทิตย์|tuần'],
    ['month', 'months?|monat(?:en)?|mois|m[eê]s(?:es)?|месяц(?:а|ев)?|개월|달|[かヶカケ个個]月|เดือน|tháng'],
    ['year', 'years?|jahr(?:en)?|ans?|años?|anos?|года?|лет|년|年|ปี|năm'],
    ['day', 'days?|tag(?:en)?|jours?|d[ií]as?|д(?:ень|ня|ней)|일|日|天|วัน|ngày'],
  ] as const
).map(([unit, names]) => {
  const before = `(?<!\\p{L})(?:${BEFORE_COUNT}) \\S+ (?:${names})(?!\\p{L})`
  const after = `(?<![\\p{L}\\p{M}\\d]|thứ )[\\p{L}\\p{M}\\d]*\\s?(?:${names})\\s?(?:${AFTER_COUNT})`
  return [unit, new RegExp(`${before}|${after}`, 'u')] as const
})
const ONE = /(?<!\p{L})(?:an?|eine[mr]?|une?|una|uma?|день|неделю|месяц|год)(?!\p{L})/u

const LAST = /last|letzt|지난|前|上|derni|pasad|passad|últim|прошл|ที่แล้ว|ก่อน|trước|vừa/
const MONTH_NUMBER = /(?:\d{1,2}|[一二三四五六七八九十]{1,2})(?=\s?[월月])|(?<=tháng )\S+/
/** Most often it is no month. */
const MAY = /(?<!\p{L})(?:in|of|since|until|last|next|\d) may(?!\p{L})|may \d/u

/**
 * How documents write the days that a question means by "last month", "지난주", "am Dienstag" or "im März", as words that
 * follow each other in the search index. None where it names no such time.
 */
export function datesMeantBy(question: string, now = new Date()): string[] {
  const text = OTHER_NAMES.reduce(
    (words, [said, name]) => words.replace(said, name),
    question.normalize('NFC').toLowerCase(),
  )
  // "Hier" is yesterday in French only. What looks Chinese may be Japanese, as "先月".
  const known = LOCALE_CODES.find((locale) => locale === knownLanguageOf(text) && !locale.startsWith('zh'))
  const locales = known ? [known] : LOCALE_CODES
  const time = findCountedTime(text) ?? findTime(text, locales, ({ unit }) => unit !== 'weekday')
  const weekday = findTime(text, locales, ({ unit }) => unit === 'weekday')?.distance
  const written = time ? [] : datesWrittenIn(text, now)
  if (written.length > 0 || (!time && weekday === undefined)) return written
  const [year, month, today] = [now.getFullYear(), now.getMonth(), now.getDate()]
  if (time?.unit === 'year') return [String(year + time.distance)]
  if (time?.unit === 'month') return waysToWriteMonth(new Date(year, month + time.distance, 1))
  if (time?.unit === 'day') return waysToWriteDays([new Date(year, month, today + time.distance)])
  const monday = today - ((now.getDay() + 6) % 7)
  // "On Friday" may be the last one or the coming one.
  const [first, length] = time ? [monday + 7 * time.distance, 7] : [today - 7, LAST.test(text) ? 7 : 14]
  const days = Array.from({ length }, (_, day) => new Date(year, month, first + day))
  return waysToWriteDays(days.filter((day) => weekday === undefined || day.getDay() === weekday))
}

function findCountedTime(text: string): Pick<NamedTime, 'unit' | 'distance'> | undefined {
  // The others take long at first.
  for (const [unit, pattern] of MAY_COUNT.test(text) ? COUNTED_TIMES : []) {
    const [words] = pattern.exec(text) ?? []
    const count = words && (numbersSaid(words)[0] ?? Number(ONE.test(words)))
    if (count) return { unit, distance: -count }
  }
}

/** "In March" and "on 5 March": the last one, and the next one if that comes soon. */
function datesWrittenIn(text: string, now: Date): string[] {
  const [written = ''] = MONTH_NUMBER.exec(text) ?? []
  const [named = MAY.test(text) && 5] = written ? numbersSaid(written) : monthsIn(text)
  if (!named) return []
  const inYear = (year: number, day = 1) => new Date(year, named - 1, day)
  const year = now.getFullYear()
  const monthsUntil = (each: number) => (each - year) * 12 + named - 1 - now.getMonth()
  const years = [year - 1, year, year + 1].filter((each) => monthsUntil(each) > -12 && monthsUntil(each) < 6)
  const words = searchWords(text).join(' ')
  const isWritten = (day: string) =>
    waysToWriteDays([inYear(year, Number(day))]).some((way) => new RegExp(`(?<!\\d)${way}(?!\\d)`).test(words))
  const day = text.match(/\d+/g)?.find(isWritten)
  if (day) return waysToWriteDays(years.map((each) => inYear(each, Number(day))))
  return years.flatMap((each) => waysToWriteMonth(inYear(each)))
}

function findTime(
  text: string,
  locales: readonly string[],
  isWanted: (time: NamedTime) => boolean,
): NamedTime | undefined {
  for (const locale of locales) {
    const times = timesIn(locale).filter(isWanted)
    const time = times.find(({ name, beginning }) => text.includes(beginning) && inAnyForm(name).test(text))
    if (time) return time
  }
}

function timesIn(locale: string): NamedTime[] {
  const known = namedTimes.get(locale)
  if (known) return known
  const format = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' })
  const relative = (['day', 'week', 'month', 'year'] as const).flatMap((unit) =>
    [-2, -1, 0, 1].map((distance) => ({ unit, distance, name: format.format(distance, unit) })),
  )
  const weekdays = new Intl.DateTimeFormat(locale, { weekday: locale.startsWith('zh') ? 'short' : 'long' })
  const times = [
    ...relative,
    ...Array.from({ length: 7 }, (_, distance) => {
      const name = weekdays.format(new Date(2023, 0, 1 + distance))
      return { unit: 'weekday' as const, distance, name }
    }),
  ].map(({ name: written, ...time }) => {
    const name = written.toLowerCase()
    return { ...time, name, beginning: (tellingWords(name)[0] ?? name).slice(0, /[가-힣]/.test(name) ? 1 : 3) }
  })
  namedTimes.set(locale, times)
  return times
}

/** "La semana pasada" without its article. */
function tellingWords(name: string): string[] {
  const words = name.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  return words.filter((word) => !/^(?:el|l[ae]|ci|на|в)$/.test(word))
}

/** "Letzte Woche" also in "letzter Woche", and "지난주" as "지난 주". */
function inAnyForm(name: string): RegExp {
  const words = tellingWords(name).map((word) => {
    if (/\p{Script=Hangul}/u.test(word)) return word.length > 2 ? [...word].join('\\s?') : word
    const ending = /\p{Script=Cyrillic}/u.test(word) ? 2 : 1
    return word.length > 4 && !/\p{Script=Thai}/u.test(word) ? `${word.slice(0, -ending)}\\p{L}{0,3}(?!\\p{L})` : word
  })
  const start = /^[\p{Script=Han}\p{Script=Thai}]/u.test(name) ? '' : '(?<![\\p{L}\\p{N}])'
  return new RegExp(`${start}${words.join("[\\s’'-]*")}`, 'u')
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
