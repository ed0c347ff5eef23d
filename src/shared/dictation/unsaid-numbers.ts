import { replaceGermanTimes, withDigits } from './number-words.ts'
import { countNumbers, numbersIn, numbersMissing, repeatedNumbers } from './spoken-numbers.ts'

/**
 * The numbers of a text, in digits or words, that another one gives no reason for, whatever their languages. One digit
 * counts something as often as not: those are named only where the other text's are missing as well. A text may reckon
 * with so many numbers at most: of many anything is the sum of some.
 */
export function unsaidNumbers(given: string, written: string, mostReckoned: number): string[] {
  const [source, text] = [given, written].map((each) => replaceGermanTimes(each, (time) => time)) as [string, string]
  // The timeline in a meeting's minutes names the transcript's times without their brackets.
  const told = text.replace(/\d+:\d\d/g, (time) => (source.includes(`[${time}]`) ? '' : time))
  const isReplaced = numbersWithoutReason(told, source, mostReckoned, false).length > 0
  const unsaid = numbersWithoutReason(source, told, mostReckoned, isReplaced)
  if (isReplaced && unsaid.length === 0 && mostReckoned === 0)
    return repeatedNumbers(numbersIn(inDigits(told)), numbersIn(inDigits(source))).map(({ digits }) => digits)
  return unsaid.filter((number) => isReplaced || number.length > 1)
}

/** "A hundred" is meant as a number where it may stand in the place of another one. */
function numbersWithoutReason(source: string, text: string, mostReckoned: number, isReplaced: boolean): string[] {
  const known = numbersIn(inDigits(source))
  const fractions = known.map(({ digits }) => Number(digits)).filter((value) => !Number.isInteger(value))
  const values = [...new Set([...known.flatMap(({ pieces }) => pieces.map(Number)), ...fractions])]
  const units = unitsIn(source, `${source}\n${text}`.toLowerCase())
  const own = numbersIn(inDigits(text))
  // What the text has as it was said is no other number as well.
  const [counts, saidCounts] = [countNumbers(own), countNumbers(known)]
  const free = values.filter((value) => {
    const count = counts.get(String(value)) ?? 0
    return count === 0 || count < (saidCounts.get(String(value)) ?? 0)
  })
  const hasReason = (written: string) => {
    const number = Number(written)
    return (
      values.includes(number) ||
      isSameTime(units, number, free) ||
      (values.length <= mostReckoned && isReckoned(number, values)) ||
      isConverted(units, number, values)
    )
  }
  const isMeant = ({ isCertain, digits }: ReturnType<typeof numbersIn>[number]) =>
    isCertain || (isReplaced && Number(digits) >= 100)
  const numbers = numbersMissing(own, known, isMeant)
    .filter(({ digits, pieces }) => {
      // Day and month together are no hour.
      const isWhole = pieces.length === 1 || digits.includes('.')
      const isKnown = isWhole ? hasReason : (reading: string) => values.includes(Number(reading))
      return !isKnown(digits) && !pieces.every(hasReason)
    })
    .map(({ digits, pieces }) =>
      pieces.length === 2 ? pieces.join(isTime(pieces) ? ':' : ' ').replace(/:(?=\d$)/, ':0') : digits,
    )
  return [...new Set(numbers)]
}

const isTime = (pieces: readonly string[]) => pieces.every((piece) => piece.length < 3)

/** Of months and eras as well. */
function inDigits(text: string): string {
  months ??= monthNames()
  return (
    withDigits(text.replace(/\[\d+:\d\d\]/g, ''))
      .replace(/(令和|平成|昭和)(\d+|元)/g, (_, era: string, year: string) =>
        String((ERAS[era] ?? 0) + (Number(year) || 1)),
      )
      .replace(/\b(\d{1,2})\.(\d{1,2})\.(?=\d{2}|\s|$)/g, '$1 $2 ')
      // "만 19세" is an age, and no ten thousand.
      .replace(/(?<![\d일이삼사오육칠팔구십백천] ?)만 ?(?=\d+ ?세|\p{L}+ 살)/gu, '')
      .replace(/정오|자정|正午|真夜中|ダース|โหล(?!ด)|дюжин\p{L}*|(?<!\p{L})tá(?!\p{L})/gu, ' 12 ')
      .replace(/(?<=\d)이(?![십백천만억])|(?<=\d[십백천만억]+)이(?![일이삼사오육칠팔구십백천만억])/g, ' ')
      .replace(
        /([一二两])米([一二三四五六七八九]{1,2})(?![十百])/g,
        (_, whole: string, part: string) => `${digits(whole)}.${digits(part)}`,
      )
      .replace(/(?<=\d) ?m ?(?=\d\d(?!\d))/g, '.')
      .replace(/\bmay(?= \d)|(?<=\d(?:st|nd|rd|th)?(?: of)? )may\b/g, '5')
      .replace(/[\p{L}\p{M}]+/gu, (word) => {
        const value = months?.get(word) ?? WORDS.get(word)
        return value ? ` ${value} ` : word
      })
      .replace(/ +/g, ' ')
  )
}

const digits = (signs: string) =>
  Array.from(signs, (sign) => '零一二三四五六七八九'.indexOf(sign.replace('两', '二'))).join('')

const ERAS: Record<string, number> = { 令和: 2018, 平成: 1988, 昭和: 1925 }
const WORDS = new Map([
  ...'dutzend douzaine docena dúzia dozzina mittag mitternacht midi minuit mediodía medianoche mezzogiorno mezzanotte полдень полночь'
    .split(' ')
    .map((word) => [word, 12] as const),
  ['fortnight', 14],
])

let months: Map<string, number> | undefined
function monthNames(): Map<string, number> {
  const names = 'en de fr es pt it ru th nl sv da id ar'.split(' ').flatMap((language) => {
    const format = new Intl.DateTimeFormat(language, { month: 'long', day: 'numeric', timeZone: 'UTC' })
    return Array.from({ length: 12 }, (_, index) => {
      const month = format.formatToParts(Date.UTC(2024, index)).find(({ type }) => type === 'month')
      return [month?.value.toLowerCase() ?? '', index + 1] as const
    })
  })
  const known = new Map([...names, ['oct', 10], ['nov', 11], ['dec', 12]])
  // Most often no month.
  known.delete('may')
  return known
}

/** By their numbers. */
export function monthsIn(text: string): number[] {
  months ??= monthNames()
  const known = months
  // "В марте" and "в июне" for "марта" and "июня".
  const numberOf = (word: string) =>
    known.get(word) ?? known.get(word.replace(/[ьйею]?$/, 'я')) ?? known.get(word.replace(/е?$/, 'а'))
  const words = text.toLowerCase().match(/[\p{L}\p{M}]+/gu) ?? []
  // Thai words follow each other without blanks.
  const thai = words.filter((word) => /^[ก-๛]/.test(word)).join(' ')
  const names = thai ? [...known.keys()].filter((name) => /^[ก-๛]/.test(name) && thai.includes(name)) : []
  return [...words, ...names].flatMap((word) => numberOf(word) ?? [])
}

/** "Ten to six" is 5:50. */
const TO_THE_HOUR = /(?:five|ten|twenty) (?:minutes )?to |(?:zehn|fünf|zwanzig) vor |분 전|分前|差(?:一刻|.{1,2}分)/

/** "In the eighties" */
const DECADES = /(?:twen|thir|for|fif|six|seven|eigh|nine)ties|zigern?(?!\p{L})|десятых/u

export const NAMES_PART =
  /half|quarter|halb|hälfte|viertel|demi|moitié|quart|media|mitad|cuarto|meia|mezz|пол(?:ов|к|ч)|четверт[иь]|(?:시간?|살|년|달) ?반|절반|[時点點分]半|半分|medio|meio|[间間个個]半|полтор|ครึ่ง|rưỡi/i

/** 15 and 3 pm, what "half" and "quarter" make of an hour, and years as Thailand counts them. */
function isSameTime({ isPart, isDecade, isToTheHour }: Units, number: number, values: readonly number[]): boolean {
  if (isPart && [1.5, 15, 30, 45, 25, 50, 250, 500].includes(number)) return true
  // An hour and a half has 90 minutes.
  if (isPart && [1, ...values].some((value) => number === value * 60 + 30)) return true
  if (isDecade && number < 100 && number % 10 === 0) return true
  return values.some((value) => {
    if (isPart && (value === number * 2 || Math.abs(value - number) === 0.5)) return true
    if (isToTheHour && value + number === 60) return true
    const distance = Math.abs(value - number)
    const hours = isToTheHour ? [1, 11, 12, 13] : [12]
    return (hours.includes(distance) && Math.max(value, number) < 25) || (distance === 543 && number < 2700)
  })
}

/** A sum, a difference or a product of what was said. */
function isReckoned(number: number, values: readonly number[]): boolean {
  const sum = values.reduce((total, value) => total + value, 0)
  return (
    sum === number ||
    values.some((one, index) =>
      values.slice(index + 1).some((other) => [one + other, Math.abs(one - other), one * other].includes(number)),
    )
  )
}

/** What translators write in their readers' units. */
const UNITS: readonly (readonly [RegExp, number])[] = [
  [/\b(?:miles?|mph|meilen?|millas?)\b|마일|マイル/, 1.609],
  [/\b(?:feet|foot|ft|fuß|pieds?|pies?)\b|피트|フィート/, 3.048],
  [/\b(?:inch(?:es)?|zoll|pouces?|pulgadas?)\b|인치|インチ/, 2.54],
  [/\b(?:pounds?|lbs?|pfund|livres?|libras?)\b|파운드|ポンド/, 4.536],
  [/\b(?:pounds?|pfund|livres?|libras?)\b/, 5],
  [/\b(?:gallons?|gallonen|galones)\b|갤런|ガロン/, 3.785],
  [/평/, 3.306],
  // Eighteen months are a year and a half, where both are named.
  [/^(?=.*(?:month|monat|\bmois|mes(?:es)?\b|개월|[かヶ]月|个月))(?=.*(?:year|jahr|\bans?\b|años?|anos?|년|年))/s, 12],
  [/weeks?|wochen?|semaines?|semanas?|주(?:일|간)|週/, 7],
]

function isConverted(
  { factors, hasDegrees, hasCentimetres }: Units,
  number: number,
  values: readonly number[],
): boolean {
  const isAbout = (one: number, other: number) => Math.abs(one / other - 1) < 0.06
  const isSame = (one: number, other: number) => isAbout(one / other / 10 ** Math.round(Math.log10(one / other)), 1)
  return (
    (factors.length > 0 &&
      [1, ...values].some((value) =>
        factors.some((factor) => isSame(value * factor, number) || isSame(number * factor, value)),
      )) ||
    (hasCentimetres && values.some((value) => value === number * 100 || number === value * 100)) ||
    (hasDegrees &&
      values.some((value) => [(value - 32) / 1.8, value * 1.8 + 32].some((other) => Math.abs(other - number) < 1)))
  )
}

/** What in two texts lets a number become another. */
function unitsIn(source: string, texts: string) {
  return {
    isPart: NAMES_PART.test(source),
    isDecade: DECADES.test(source),
    isToTheHour: TO_THE_HOUR.test(texts),
    factors: UNITS.filter(([names]) => names.test(texts)).map(([, factor]) => factor),
    hasCentimetres: /센티|cm|センチ|公分|厘米|เซนติ/.test(texts),
    hasDegrees: /degrees|\bgrad\b|degrés|grados|°|[\d일이삼사오육칠팔구십] ?도(?!\p{L})|度/u.test(texts),
  }
}

type Units = ReturnType<typeof unitsIn>
