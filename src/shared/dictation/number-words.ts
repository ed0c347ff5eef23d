import { knownLanguageOf } from '../language/text-language.ts'
import { getWordSegmenter } from '../typing/text/lexical-words.ts'

/**
 * By their values, without accents: German, French, Spanish, Portuguese, Italian, Romanian, Russian and Thai. Longer
 * ones, such as "fünfundzwanzig", are made of these.
 */
const WORDS: Record<number, string> = {
  0: 'null zero cero ноль ноля ศูนย์',
  1: 'ein eine einen einem einer eins erste ersten erster un une premier premiere uno una primero primer um uma primeiro unu один одна одно одного หนึ่ง เอ็ด',
  2: 'zwei zwo deux dos dois duas due doi doua два две двух двум двумя двое zweit สอง ยี่',
  3: 'drei trois tres tre trei три трех трем тремя трое dritt สาม',
  4: 'vier quatre cuatro quatro quattro patru четыре четырех четырем четырьмя четверо viert สี่',
  5: 'funf cinq cinco cinque cinci пять пяти ห้า',
  6: 'sechs six seis sei sase шесть шести หก',
  7: 'sieben sept siete sete sette sapte семь семи เจ็ด',
  8: 'acht huit ocho oito otto opt восемь восьми แปด',
  9: 'neun neuf nueve nove noua девять девяти เก้า',
  10: 'zehn dix diez dez dieci zece десять десяти десяток десятка',
  11: 'elf onze once undici unsprezece одиннадцать одиннадцати',
  12: 'zwolf douze doce doze dodici doisprezece douasprezece двенадцать двенадцати',
  13: 'dreizehn treize trece treze tredici treisprezece тринадцать тринадцати',
  14: 'vierzehn quatorze catorce catorze quattordici paisprezece четырнадцать четырнадцати',
  15: 'funfzehn quinze quince quindici cincisprezece пятнадцать пятнадцати',
  16: 'sechzehn seize dieciseis dezesseis dezasseis sedici saisprezece шестнадцать шестнадцати',
  17: 'siebzehn diecisiete dezessete dezassete diciassette saptesprezece семнадцать семнадцати',
  18: 'achtzehn dieciocho dezoito diciotto optsprezece восемнадцать восемнадцати',
  19: 'neunzehn diecinueve dezenove dezanove diciannove nouasprezece девятнадцать девятнадцати',
  20: 'zwanzig vingt veinte veinti vinte venti vent douazeci двадцать двадцати',
  30: 'dreißig dreissig trente treinta trinta trenta trent treizeci тридцать тридцати',
  40: 'vierzig quarante cuarenta quarenta quaranta quarant patruzeci сорок сорока',
  50: 'funfzig cinquante cincuenta cinquenta cinquanta cinquant cincizeci пятьдесят пятидесяти',
  60: 'sechzig soixante sesenta sessenta sessanta sessant saizeci шестьдесят шестидесяти',
  70: 'siebzig septante setenta settanta settant saptezeci семьдесят семидесяти',
  80: 'achtzig octante huitante ochenta oitenta ottanta ottant optzeci восемьдесят восьмидесяти',
  90: 'neunzig nonante noventa novanta novant nouazeci девяносто девяноста',
  100: 'hundert cent cents cien ciento cientos cientas cento centos centas cem suta sute сто ста сот стам стами ร้อย',
  200: 'duzentos duzentas двести двухсот',
  300: 'trezentos trezentas',
  500: 'quinientos quinientas quinhentos quinhentas',
  1000: 'tausend mille mil mila mie mii тысяча тысячи тысяч тысячу พัน',
  1e4: 'หมื่น',
  1e5: 'แสน',
  1e6: 'million millionen millions millon millones milhao milhoes milione milioni milion milioane миллион миллиона миллионов ล้าน',
  1e9: 'milliarde milliarden milliard milliards miliardo miliardi miliard miliarde миллиард миллиарда миллиардов',
}
/** Only read in Vietnamese texts: in others these are everyday words. */
const VIETNAMESE_WORDS: Record<number, string> = {
  ...{ 1: 'một mốt', 2: 'hai', 3: 'ba', 4: 'bốn tư', 5: 'lăm', 6: 'sáu', 7: 'bảy', 8: 'tám', 9: 'chín' },
  ...{ 100: 'trăm', 1000: 'nghìn ngàn', 1e6: 'triệu', 1e9: 'tỷ tỉ' },
}
/** A word of its own in the language beside it. */
const ORDINARY: Record<string, string> = {
  once: 'en',
  due: 'en',
  elf: 'en',
  sei: 'de',
  dos: 'fr',
  dois: 'fr',
  um: 'de',
}

export interface Part {
  value: number
  /** Multiplies what stands before it, such as "thousand". */
  isScale: boolean
}

interface Word extends Part {
  /** What follows belongs to the same number if it is smaller: one to nine after twenty. */
  room: number
}

const ROOM: Record<string, number> = { soixante: 20, octante: 20, dix: 10 }

function byName(words: Record<number, string>, tens: string): Map<string, Word> {
  return new Map(
    [...Object.entries(words), [10, tens] as const].flatMap(([number, names]) => {
      const value = Number(number)
      const isScale = names === tens || /^100+$/.test(String(value))
      const room = isScale ? value : value >= 100 ? 100 : value >= 20 ? 10 : 1
      return names.split(' ').map((name) => [name, { value, isScale, room: ROOM[name] ?? room }] as const)
    }),
  )
}

const [NUMBERS, VIETNAMESE] = [byName(WORDS, 'สิบ'), byName(VIETNAMESE_WORDS, 'mười mươi')]
const ANY = [...NUMBERS.keys()].toSorted((one, other) => other.length - one.length).join('|')
const [IS_MADE_OF_THEM, EACH] = [new RegExp(`^(?:${ANY})+$`), new RegExp(ANY, 'g')]
const IS_VIETNAMESE = /(?<!\p{L})(?:một|bốn|sáu|bảy|mươi|mười|trăm|nghìn|triệu)(?!\p{L})/u
/** "Fünfundzwanzig" */
const ONES_FIRST = /(ein|zwei|drei|vier|funf|sechs|sieben|acht|neun)und(\p{L}{3,5}[sßz]ig)/gu

function partsOf(word: string, language: string | undefined): Word[] {
  if (language === 'vi') return [VIETNAMESE.get(word)].filter((found) => found !== undefined)
  if ((language && ORDINARY[word] === language) || word === 'très') return []
  const plain = word.normalize('NFD').replace(/[\u0300-\u036f]/g, '')
  // Only within a word it multiplies: "916 123" is said "девятьсот шестнадцать сто двадцать три".
  if (/^ст[оа]$/.test(plain)) return [{ value: 100, isScale: false, room: 100 }]
  for (const name of [plain, ...cardinalsOf(plain)]) {
    const joined = name.replace(ONES_FIRST, '$2$1').replace(/(?<=hundert|tausend)und/g, '')
    if (!IS_MADE_OF_THEM.test(joined)) continue
    const parts = (joined.match(EACH) ?? []).flatMap((each) => NUMBERS.get(each) ?? [])
    if (parts.every((part, index) => index === 0 || belongsTo(parts[index - 1], part))) return parts
  }
  return []
}

/**
 * "Drei" for "dritten", "trois" for "troisième", and "пять" for "пятого". "Seite" has nothing to do with the Italian "sei",
 * nor "семья", a family, with "семь".
 */
function cardinalsOf(word: string): string[] {
  const [, german, french, russian] =
    /^(?:(?!(?:sei|tre|dreis)te)(\p{L}{2,}?)s?te[mnrs]?|(\p{L}{2,}?)i?eme|(?!семь[еюя]|стоим)(\p{L}{3,}?)(?:ь?[ыиоя]и|ь?[ео](?:го|му|и|е)|ь?[ыоие]м|ь?[уюая][юя]|ь[еяю]|[ыи]е|[ыи]х))$/u.exec(
      word,
    ) ?? []
  const stem = german ?? french ?? russian
  return stem ? [ORDINALS[stem] ?? stem, `${stem}e`, `${stem}ь`] : []
}

const ORDINALS: Record<string, string> = {
  ...{ drit: 'drei', sech: 'sechs', sieb: 'sieben', ach: 'acht', cinqu: 'cinq', neuv: 'neuf' },
  ...{
    перв: 'один',
    втор: 'два',
    трет: 'три',
    четверт: 'четыре',
    седьм: 'семь',
    восьм: 'восемь',
    сороков: 'сорок',
    девяност: 'девяносто',
  },
}

const belongsTo = (last: Word | undefined, next: Word) =>
  last !== undefined && next.value > 0 && (next.isScale ? last.value !== next.value : next.value < last.room)

const BETWEEN = /^(?:[\s-]|et|y|e|și|lẻ|linh)+$/u

const POINT = '(?:komma|virgul[eă]|coma|v[ií]rgula|punto|ponto|запятая|จุด|phẩy)'
/** "Eins Komma fünf Millionen" */
const AFTER_POINT = new RegExp(`\\d +${POINT} *$`)
const BETWEEN_DIGITS = new RegExp(`(?<=\\d )${POINT}(?= \\d)`, 'g')

/** The text with its numbers in digits; English and East Asian ones stay as they are. */
export function withDigits(given: string): string {
  const text = withoutFractions(withPlainSigns(given)).toLowerCase()
  const language = IS_VIETNAMESE.test(text) ? 'vi' : knownLanguageOf(text)
  if (/^(?:en|ko|ja|zh|zh-TW)$/.test(language ?? '')) return text
  let written = ''
  let number: Word[] = []
  let between = ''
  let isWhole = false
  const end = () => {
    const [scale, last] = number.slice(-2)
    // "Ba triệu hai" is 3.2 million, and "trăm linh hai" 102; "หมื่นสอง" is 12,000, and "ร้อยสอง" 102.
    const leastScale = language === 'vi' ? 100 : language === 'th' ? 1000 : Number.POSITIVE_INFINITY
    if (scale && last && !isWhole && scale.value >= leastScale && last.value < 10)
      number.push({ ...last, value: (number.pop()?.value ?? 0) * (scale.value / 10) })
    isWhole = false
    written += nameOf(number) + between
    number = []
    between = ''
  }
  for (const token of wordsOf(withOneMeaning(text))) {
    const parts = /\p{L}/u.test(token) ? partsOf(token, language) : []
    const [first] = parts
    if (number.length > 0 && !first && BETWEEN.test(token)) {
      between += token
      continue
    }
    const isOther = number.at(-1)?.isScale ? /y|et|și/.test(between) : first?.isScale && AFTER_POINT.test(written)
    if (!first || isOther || !belongsTo(number.at(-1), first)) end()
    if (/lẻ|linh/.test(between)) isWhole = true
    between = ''
    number.push(...parts)
    if (!first) written += token
  }
  end()
  return withTimes(written.replace(/ +/g, ' ').replace(DIALLED, (digits) => digits.replace(DIALLED_WORD, dialledDigit)))
}

/** Among digits "one" is a digit, and so are the Vietnamese "không" and "năm", which else are "not" and "year". */
const DIALLED = /(?:(?:; 一 ;|(?<!\d)\d(?!\d)|không|năm) ?){4,}/g
const DIALLED_WORD = /; 一 ;|không|năm/g
const dialledDigit = (word: string) => (word === 'không' ? ' 0 ' : word === 'năm' ? ' 5 ' : ' 1 ')

/** "1½" as "1 1⁄2" */
export function withPlainSigns(text: string): string {
  return text.replace(/(?<=\d)(?=[¼-¾⅐-⅞])/g, ' ').normalize('NFKC')
}

/** "¾" counts three, as "three quarters" does, and "¼" nothing. "2½" is 2.5. */
function withoutFractions(text: string): string {
  return text.replace(/(?:(\d+) )?(\d)⁄(\d)/g, (_, whole: string | undefined, part: string, of: string) =>
    whole ? String(Math.round((Number(whole) + Number(part) / Number(of)) * 100) / 100) : part === '1' ? '' : part,
  )
}

/** "One" and "a thousand" may count nothing: they stay words. */
function nameOf(parts: readonly Word[]): string {
  const [first, second] = parts
  if (!first) return ''
  if (!second && first.value === 1) return '; 一 ; '
  return ` ${(!second && LONE_SCALES[first.value]) || sumUp(parts)} `
}

const LONE_SCALES: Record<number, string> = {
  100: 'hundred',
  1000: 'thousand',
  1e4: '万',
  1e6: 'million',
  1e9: 'billion',
}

/** Thai writes no blanks between words. */
function wordsOf(text: string): string[] {
  return (text.match(/[\p{L}\p{M}]+|[^\p{L}\p{M}]+/gu) ?? []).flatMap((word) =>
    /\p{Script=Thai}/u.test(word) ? [...(getWordSegmenter()?.segment(word) ?? [])].map(({ segment }) => segment) : word,
  )
}

/** Where two words or one may mean another number. The Vietnamese "năm" is five, and far more often a year. */
function withOneMeaning(text: string): string {
  return (
    HALVES_OF_SCALES.reduce((left, [half, number]) => left.replace(half, number), text)
      .replace(/(?<=\d) ?(mio|mln|млн|mrd|mld|млрд|тыс)(?!\p{L})\.?/gu, (_, scale: string) => ` ${SHORT_SCALES[scale]}`)
      .replace(CENTURY, fromRoman)
      .replace(/quatre[- ]vingts?/g, 'octante')
      .replace(/anderthalb|полтор[аы]/g, '1 komma fünf')
      .replace(/(?<=\p{L})einhalb/gu, ' komma fünf')
      .replace(/(?<=\p{L}) с половиной(?!\p{L})/gu, ' запятая пять')
      .replace(/(?<!\p{L})цел(?:ая|ых) (?:и )?(\p{L}+) десят(?:ая|ых)(?!\p{L})/gu, 'запятая $1')
      .replace(/(?<!\p{L})час(?= (?:дня|ночи)(?!\p{L}))/gu, '1 час')
      .replace(HALF_AN_HOUR_BEFORE, 'половина ')
      .replace(MINUTES_OF_HOUR, ' после')
      // Twenty only in "vent'anni".
      .replace(/(?<!\p{L})vent(?![\p{L}'’])/gu, 'wind')
      .replace(/\b(?:eins?|une?|una?|uma?|один)(?= (?:komma|virgule|coma|v[ií]rgula) )/g, '1')
      .replace(/(?<!\p{L})de (?=mii|milioane|miliarde)/gu, '')
      .replace(/ không trăm(?= )/g, '')
      .replace(/phần trăm/g, '%')
      .replace(
        /năm(?= (?:mươi|trăm|nghìn|ngàn|triệu|tỷ|người(?! ta)|cái|chiếc|giờ|phút|ngày|tuần|lần|quả|viên)(?!\p{L}))|(?<=(?:lẻ|linh|phẩy) )năm/gu,
        'lăm',
      )
  )
}

/** What a half means behind a scale: "hai nghìn rưỡi" is 2,500, "dois milhões e meio" 2,500,000. */
const HALVES_OF_SCALES: readonly (readonly [half: RegExp, number: string])[] = [
  [/(?<=trăm )rưỡi/g, 'năm mươi'],
  [/(?<=(?:nghìn|ngàn) )rưỡi/g, 'năm trăm'],
  [/(?<=triệu )rưỡi/g, 'năm trăm nghìn'],
  [/(?<=t[ỷỉ] )rưỡi/g, 'năm trăm triệu'],
  [/(?<=ร้อย)ครึ่ง/g, 'ห้าสิบ'],
  [/(?<=พัน)ครึ่ง/g, 'ห้าร้อย'],
  [/(?<=หมื่น)ครึ่ง/g, 'ห้าพัน'],
  [/(?<=แสน)ครึ่ง/g, 'ห้าหมื่น'],
  [/(?<=ล้าน)ครึ่ง/g, 'ห้าแสน'],
  [/(?<=milh(?:ão|ões) )e meio(?!\p{L})/gu, 'quinhentos mil'],
  [/(?<=mill(?:ón|ones) )y medio(?!\p{L})/gu, 'quinientos mil'],
  [/(?<=millions? )et demi(?!\p{L})/gu, 'cinq cent mille'],
  [/(?<=milion[ei] )e mezzo(?!\p{L})/gu, 'cinquecentomila'],
]

/** "XXIe siècle", "siglo XXI", "XXI век" */
const CENTURY = /(?<=(?:siglo|século|secolo) )[xvi]+(?!\p{L})|\b[xvi]+(?=(?:e|ème)? siècle| (?:век|столети))/gu
const ONES = ['', 'i', 'ii', 'iii', 'iv', 'v', 'vi', 'vii', 'viii', 'ix']
function fromRoman(number: string): string {
  const [, tens = '', ones = ''] = /^(x*)(ix|[vi]*)$/.exec(number) ?? []
  return String(tens.length * 10 + ONES.indexOf(ones))
}

/** "1,5 млн", "2 Mio." */
const SHORT_SCALES: Record<string, string> = {
  ...{ mio: 'million', mln: 'million', млн: 'million', mrd: 'milliard', mld: 'milliard', млрд: 'milliard' },
  тыс: 'tausend',
}

const HOUR_BEGUN =
  '(?=(?:перв|втор|трет|четв|пят|шест|седьм|восьм|девят|десят|одиннадцат|двенадцат)\\p{L}+го(?!\\p{L}))'
/** "Полвосьмого" */
const HALF_AN_HOUR_BEFORE = new RegExp(`(?<!\\p{L})пол${HOUR_BEGUN}`, 'gu')
/** "Пять минут шестого" is 5:05. */
const MINUTES_OF_HOUR = new RegExp(` минуты?(?= ${HOUR_BEGUN})`, 'gu')
/** Times that nobody says so of 24 hours: "в половине третьего", "без четверти пять". */
export const RUSSIAN_TIME = new RegExp(
  `(?<!\\p{L})(?:пол|(?:половин[аеу]|четверть|минуты?) )${HOUR_BEGUN}|(?<!\\p{L})без (?:четверти|пяти|десяти|двадцати) `,
  'iu',
)
const HALF_PAST =
  /(?<=\d) ?(?:heures?|giờ|โมง|ทุ่ม|ore)? ?(?:et demie|y media|e meia|e mezza|și jumătate|rưỡi|ครึ่ง)(?!\p{L})/gu
const QUARTER_PAST = /(?<=\d) ?(?:heures?|ore)? ?(?:et quart|y cuarto|e un quarto|și un sfert)(?!\p{L})/gu

/** "Neuf heures moins vingt", "las diez menos cuarto" and "chín giờ kém mười" */
const HOUR_LESS = /(\d+) (?:heures? |giờ )?(?:moins|menos|kém) (?:le |un )?(quart|cuarto|\d+)/g
const RUSSIAN_PAST = /(\d+) после +(\d+|; 一 ;)/g
/** "Dez para as sete", "без четверти девять" */
const [PORTUGUESE_LESS, RUSSIAN_LESS] = [
  /(quinze|\d+) (?:minutos )?(?:para as?|pr[ao]s?) (\d+)/g,
  /без (четверти|\d+) (?:минут\p{L}* )?(\d+)/gu,
]

function timeBefore(words: string, hour: string, less: string): string {
  const [full, minutes] = [Number(hour), Number(less) || 15]
  return full > 0 && full < 25 && minutes < 31 && minutes % 5 === 0
    ? ` ${(full + 11) % 12 || 12} ${60 - minutes} `
    : words
}

function withTimes(text: string): string {
  return text
    .replace(BETWEEN_DIGITS, 'point')
    .replace(HOUR_LESS, timeBefore)
    .replace(PORTUGUESE_LESS, (words, less, hour) => timeBefore(words, hour, less))
    .replace(RUSSIAN_LESS, (words, less, hour) => timeBefore(words, hour, less))
    .replace(HALF_PAST, ' 30')
    .replace(QUARTER_PAST, ' 15')
    .replace(RUSSIAN_PAST, (_, minutes, hour) => ` ${(Number(hour) + 11) % 12 || 12} ${minutes.padStart(2, '0')}`)
    .replace(
      /(половин|четверт)\p{L} +(\d+|; 一 ;)/gu,
      (_, part, hour) => `${(Number(hour) + 11) % 12 || 12} ${part === 'половин' ? 30 : 15}`,
    )
}

/** "Two hundred fifty thousand": a scale multiplies all that is smaller than itself. */
export function sumUp(parts: readonly Part[]): number {
  const sums: number[] = []
  for (const { value, isScale } of parts) {
    let counted = 0
    while (isScale && (sums.at(-1) ?? value) < value) counted += sums.pop() ?? 0
    sums.push(isScale ? (counted || 1) * value : value)
  }
  return Math.round(sums.reduce((sum, value) => sum + value, 0) * 1000) / 1000
}

const GERMAN_TIME = /(?<!\p{L})(halb|dreiviertel|viertel (?:vor|nach)) (\p{L}+|\d+)(?![\p{L}\d])/giu
const GERMAN_MINUTES: Record<string, number> = { halb: 30, 'viertel nach': 15 }

/** "Halb neun" is 8:30, or 20:30. */
export function replaceGermanTimes(
  text: string,
  write: (morning: string, evening: string, words: string) => string,
): string {
  return text.replace(GERMAN_TIME, (words: string, given: string, named: string) => {
    const part = given.toLowerCase()
    const hour = Number(named) || sumUp(partsOf(named.toLowerCase(), 'de'))
    if (!hour) return words
    const begun = (hour + (part === 'viertel nach' ? 0 : 11)) % 12
    const minutes = GERMAN_MINUTES[part] ?? 45
    return write(`${begun}:${minutes}`, `${begun + 12}:${minutes}`, words)
  })
}
