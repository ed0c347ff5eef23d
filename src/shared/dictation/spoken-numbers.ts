import { type Part, sumUp, withDigits } from './number-words.ts'

/** A number as it stands in a text. Spoken ones may be meant in several ways: "four fifteen" is 4:15, or 4 and 15. */
interface SpokenNumber {
  digits: string
  pieces: string[]
  /** "One", "second" and 이 mean a number only at times. */
  isCertain: boolean
}

interface SpokenPart extends Part {
  digits: string
  isCertain: boolean
}

const ENGLISH_WORDS = [
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen',
  'oh first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth thirteenth fourteenth fifteenth',
]
const ENGLISH = new Map<string, number>([
  ...ENGLISH_WORDS.flatMap((words) => words.split(' ').map((word, value) => [word, value] as const)),
  ...'twenty thirty forty fifty sixty seventy eighty ninety'
    .split(' ')
    .map((word, index) => [word, index * 10 + 20] as const),
  ...Object.entries({ half: 30, quarter: 15, noon: 12, midnight: 12, dozen: 12, twentieth: 20, thirtieth: 30 }),
])
const ENGLISH_SCALES: Record<string, number> = { hundred: 100, thousand: 1e3, million: 1e6, billion: 1e9, grand: 1e3 }
const MAYBE_NO_NUMBER =
  /^(?:zero|oh|one|first|second|third|half|quarter|noon|midnight|dozen|hundred|thousand|million|billion|grand)$/
const QUARTER_TO = /\bquarter to (\p{L}+|\d+)/gu
const PART_PAST = /\b(half|quarter) past (\p{L}+|\d+)/gu
const POINT =
  /(?<![\p{L}\d])(\p{L}+|\d+) point ((?:(?:zero|oh|one|two|three|four|five|six|seven|eight|nine|\d+)(?!\p{L})\s?)+)/gu
const BETWEEN_PARTS = /^(?:and|past|point)$/

const EAST_ASIAN_DIGITS = ['영일이삼사오육칠팔구', '공一二三四五六七八九', '〇 两   륙', '零 兩', '  俩']
const EAST_ASIAN_SCALES: Record<string, number> = {
  ...{ 십: 10, 백: 100, 천: 1e3, 만: 1e4, 억: 1e8 },
  ...{ 十: 10, 百: 100, 千: 1e3, 万: 1e4, 萬: 1e4, 億: 1e8, 亿: 1e8 },
}
const EAST_ASIAN = new Map(
  EAST_ASIAN_DIGITS.flatMap((digits) => Array.from(digits, (digit, value) => [digit, value] as const)).filter(
    ([digit]) => digit !== ' ',
  ),
)
const KOREAN_TENS = ['열', '스물', '서른', '마흔', '쉰', '예순', '일흔', '여든', '아흔']
const KOREAN_UNITS = [
  ['하나', '한'],
  ['둘', '두'],
  ['셋', '세'],
  ['넷', '네'],
  ['다섯'],
  ['여섯'],
  ['일곱'],
  ['여덟'],
  ['아홉'],
]
/** 한 건 is also "what I did". */
const COUNTED = '시|개|명|번|살|달|장|잔|권|병|마리|사람|분|대|알|군데|가지|배|킬로|시간|주|부|팀|곳|(?<!한\\s?)건'
/** Any other long ending makes another word of what is counted: 시장조사는 is no hour. */
const LONG_ENDING =
  '입니|이에요|이[세시신십]|이었|이라|이면|이고|이니|인데|이나|이서|까지|부터|뿐|정도|이상|이하|이내|마다|에서|에는|에도'
const SHORT_ENDING = '[이가은는을를에도만로으과와랑쯤씩째예야요고면나라하반경]|의(?!\\p{L})|짜리|보다|밖에'
/** 네 is "yes" as well: 네 개발은 끝났어요. */
const YES = `네\\s(?!시간|개월)(?:${COUNTED})(?!${SHORT_ENDING}|${LONG_ENDING})\\p{L}`
const KOREAN = new RegExp(
  `(?<!\\p{L})(?!${YES})(?:(스무)|(${KOREAN_TENS.join('|')})?(${KOREAN_UNITS.flat().join('|')})?)(?=\\s?(?:${COUNTED})(?!(?!${LONG_ENDING})\\p{L}{3}))`,
  'gu',
)
const KOREAN_DAYS = ['하루', '이틀', '사흘', '나흘', '닷새', '엿새', '이레', '여드레', '아흐레', '열흘']
/** 사흘 is three days, and 둘 is two with nothing counted behind it. One day and one thing may count nothing. */
const KOREAN_ALONE = new RegExp(
  `(?<!\\p{L})(?:(열|스무)?(${KOREAN_DAYS.join('|')}|보름)(?!달|(?!${LONG_ENDING})\\p{L}{3})(?:이(?=[고며었라지니다야]|에요))?|(${KOREAN_TENS.join('|')})?(하나|둘|셋|넷|다섯|여섯|일곱|여덟|아홉)(?=$|[\\s,.?!]|[이은을만도랑]))`,
  'gu',
)

function koreanAlone(_: string, more?: string, days?: string, tens?: string, things?: string): string {
  const ofDays = days === '보름' ? 15 : KOREAN_DAYS.indexOf(days ?? '') + 1
  const value = days ? ofDays + (more === '열' ? 10 : more ? 20 : 0) : koreanValue(tens, things)
  return value === 1 ? '; 一 ; ' : ` ${value}; `
}

const JAPANESE_THINGS = 'ひとつ ふたつ みっつ よっつ いつつ むっつ ななつ やっつ ここのつ'.split(' ')
const JAPANESE_THING = new RegExp(JAPANESE_THINGS.join('|'), 'g')

/** The 일 of 십오일 is no one, but a day. */
const KOREAN_DAY =
  /([일이삼사오육칠팔구십백]+(?=\s일(?:[이은에]|까지|동안|간|\s|$))\s|월\s?[일이삼사오육칠팔구십]{1,3}|십[일이삼사오육칠팔구]|\d)일/g
/** 구십이고 is "is ninety", not "ninety two". */
const KOREAN_IS = /(?<=[\d영공일이삼사오육칠팔구십백천만억])이(?=고|며|에요|었|라|지|니|다|야)/g
const KOREAN_POINT =
  /(?<!\p{L})([영일이삼사오육칠팔구십백천만억]+)\s?점\s?([영일이삼사오육칠팔구]+)(?=\s|도|배|퍼센트|프로|$)/gu
/** These syllables mean anything, but not together, nor before what is counted. 오십시오 is "please come". */
const KOREAN_AMOUNT =
  /(?<!\p{L})(?:[일이삼사오육칠팔구십백천만억]{2,}(?=\s?(?:원|퍼센트|프로|분|명|킬로|미터|유로|달러|엔|페이지|쪽|세|년|층)(?!\p{L}{3}))|[이삼사오육칠팔구][십백][일이삼사오육칠팔구십백천만억]*(?!시|니))/gu
/** The dot of "19.30 Uhr", "alle 19.30", "kl. 19.30" and "19.30 น." */
const DOTTED_TIME =
  /(?<=(?<![\d.,])(?:[01]?\d|2[0-4]))\.(?=[0-5]\d\s?(?:uhr|uur|h|น)(?!\p{L}))|(?<=(?<!\p{L})(?:alle|dalle|ore|las|klo?\.?|pukul|jam|godz\.?) (?:[01]?\d|2[0-4]))\.(?=[0-5]\d(?![\d.]\d|\s?[€%]))/gu

/** "1.250,50", "1 250,50" and "1,250.50" */
const AMOUNT = /(?<![\d.,])\d{1,3}([., ])\d{3}(?:\1\d{3})*(?!\1)[.,]\d{1,2}(?![\d.,]*\d)/g
const withPoint = (amount: string) =>
  amount
    .replace(/[., ](?=\d{3})/g, '')
    .replace(',', '.')
    .replace(/\.00$/, '')

const CHINESE = '一二三四五六七八九'
/** 一点 is "a little", 十分 "very", 万一 "in case", 三五年 some years, and 千百人 many people. */
const CHINESE_AMOUNT = new RegExp(
  `(?<![${CHINESE}十百千万萬])(?:[${CHINESE}两兩][十百千万萬][${CHINESE}十百千万萬]*|[十百千][${CHINESE}][${CHINESE}十百千万萬]*|(?:(?!千百)[${CHINESE}十百千万萬]{2,}(?<!(?<![${CHINESE}])[${CHINESE}]{2})|[二三四五六七八九十两兩俩])(?=(?:[点點时時号號日月元円块塊人名岁歳个個天周週本匹隻只件張张条條位杯瓶台辆輛层層楼樓次回つ]|年(?![代半]))))`,
  'g',
)
/** 三点七 is as often an hour. */
const CHINESE_POINT = new RegExp(
  `(?:百分之([零${CHINESE}十]+)[点點]|(?<![零${CHINESE}十百])([零${CHINESE}十百]+)(?:[点點](?=[零${CHINESE}]+[倍度米公万萬亿億元块塊])|[块塊](?=[${CHINESE}](?![${CHINESE}十百]))))([零${CHINESE}]+)`,
  'g',
)
/** 三千八 is 3800. */
const CHINESE_SHORT = new RegExp(`(?<=[${CHINESE}两兩十])([百千万萬])([${CHINESE}])(?![${CHINESE}十百千万萬点點])`, 'g')
/** 周三十点 is 10 on a Wednesday. */
const CHINESE_DAY = /(?<=周|週|星期|[礼禮]拜)[一二三四五六](?=[一二三四五六七八九十两兩]+[点點]|\s?\d)/g
const CERTAIN = '¤'

/** Thais count the hours of the evening from six. */
const THAI_EVENING = /([1-5])\s?ทุ่ม/g

/** Korean numbers begin a word; the same syllables inside of one mean anything. */
const TOKEN =
  /¤|\d+(?:,\d{3})+(?!\d)|\d+(?:\.\d+)?|(?<![\p{L}])[영일이삼사오육륙칠팔구공십백천만억]+|(?<=\d)[십백천만억]+|\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}])+|[.!?。？！;]\s/gu

/** The numbers of a text in digits, and in English, Korean, Chinese and Japanese words. */
export function numbersIn(text: string): SpokenNumber[] {
  const numbers: SpokenPart[][] = []
  let run: SpokenPart[] = []
  for (const token of Array.from(withPlainNumbers(text).matchAll(TOKEN), ([found]) =>
    /^[가-힣]/.test(found) && isKoreanNumber(found) ? [...found] : found,
  ).flat()) {
    if (token === CERTAIN) {
      for (const each of run) each.isCertain = true
      continue
    }
    const part = partOf(token)
    if (part) run.push(part)
    else if (!BETWEEN_PARTS.test(token)) run = []
    if (part && run.length === 1) numbers.push(run)
  }
  return numbers.map(describe)
}

/** Without what looks like a number and is none, and with the parts of one side by side. */
function withPlainNumbers(text: string): string {
  return (
    withDigits(text)
      .replace(DOTTED_TIME, ':')
      .replace(AMOUNT, withPoint)
      .replace(/(?<![\d,])(\d+),(?=\d{1,2}(?![\d,]))/g, '$1.')
      // The numbers of a list, and full hours.
      .replace(/^\s*\d{1,2}[.)]\s/gm, '')
      .replace(/(\d)[:h]00\b/g, '$1')
      .replace(/오(?=[전후])/g, '')
      .replace(/(?<![\p{L}\d])(\p{L}+|\d+) and a half\b/gu, (words, number) =>
        isNumber(number) ? `${number} point 5` : words,
      )
      .replace(POINT, (words, whole, part) =>
        isNumber(whole) ? `${ENGLISH.get(whole) ?? whole}.${digitsOf(part)} ` : words,
      )
      .replace(/유월/g, '6월')
      .replace(/(?<!\p{L})시월/gu, '10월')
      .replace(KOREAN_ALONE, koreanAlone)
      .replace(
        CHINESE_SHORT,
        (_, scale: string, digit: string) => `${scale}${digit}${{ 百: '十', 千: '百' }[scale] ?? '千'}`,
      )
      .replace(JAPANESE_THING, (word) => `${CHINESE[JAPANESE_THINGS.indexOf(word)]}つ`)
      .replace(/ひとり/g, '一人')
      .replace(/ふたり/g, '二人')
      .replace(/(?<=[点點])一刻/g, ' 15; ')
      .replace(KOREAN_IS, ' ')
      .replace(
        KOREAN_POINT,
        (_, whole: string, part: string) => `${koreanSum(whole)}.${Array.from(part, koreanSum).join('')}`,
      )
      .replace(KOREAN_DAY, '$1 ')
      .replace(KOREAN_AMOUNT, `$& ${CERTAIN} `)
      .replace(
        CHINESE_POINT,
        (_, share: string | undefined, whole: string, part: string) =>
          ` ${koreanSum(share ?? whole)}.${Array.from(part, koreanSum).join('')} `,
      )
      .replace(CHINESE_DAY, '日')
      .replace(CHINESE_AMOUNT, `$& ${CERTAIN} `)
      .replace(/(?<=[時点點])半/g, ' 30; ')
      .replace(THAI_EVENING, (_, hour) => `; ${18 + Number(hour)} `)
      .replace(/(?<=시\s?)반(?!\p{L})|(?<=시\s?)반(?=에|쯤|까지|부터|이)/gu, ' 30')
      .replace(QUARTER_TO, (words, hour) =>
        isNumber(hour) ? `${((ENGLISH.get(hour) ?? Number(hour)) + 11) % 12 || 12} 45` : words,
      )
      .replace(PART_PAST, (words, part, hour) => (isNumber(hour) ? `${hour} ${part === 'half' ? 30 : 15}` : words))
      .replace(KOREAN, (word, twenty, tens, unit) => (word ? ` ${twenty ? 20 : koreanValue(tens, unit)} ` : ''))
  )
}

/** Those that another text doesn't have, however it writes them. */
export function numbersMissing(
  numbers: readonly SpokenNumber[],
  among: readonly SpokenNumber[],
  isMeant = ({ isCertain }: SpokenNumber) => isCertain,
): SpokenNumber[] {
  const known = new Set(among.flatMap(({ digits, pieces }) => [digits, ...pieces]))
  const allDigits = among.map(({ digits }) => digits.replace('.', '')).join('')
  return numbers.filter(
    (number) =>
      isMeant(number) &&
      !known.has(number.digits) &&
      !(isDialled(number.pieces)
        ? allDigits.includes(number.digits)
        : number.pieces.every((piece) => known.has(piece))),
  )
}

/** How often each number stands in a text, whole or as a piece of another. */
export function countNumbers(numbers: readonly SpokenNumber[]): Map<string, number> {
  const counts = new Map<string, number>()
  for (const { digits, pieces } of numbers)
    for (const number of new Set([digits, ...pieces])) counts.set(number, (counts.get(number) ?? 0) + 1)
  return counts
}

/** Those that both texts have, and one more often: "three guests in three days" for two guests. */
export function repeatedNumbers(text: readonly SpokenNumber[], other: readonly SpokenNumber[]): SpokenNumber[] {
  const [counts, known] = [countNumbers(text), countNumbers(other)]
  return text.filter(
    ({ digits }) => Number(digits) > 1 && known.has(digits) && (counts.get(digits) ?? 0) > (known.get(digits) ?? 0),
  )
}

/** "Four four seven one" counts nothing: each digit has its place. */
function isDialled(pieces: readonly string[]): boolean {
  return pieces.length > 2 && pieces.every((piece) => piece.length === 1)
}

function isKoreanNumber(word: string): boolean {
  return Array.from(word).every((syllable) => EAST_ASIAN.has(syllable) || syllable in EAST_ASIAN_SCALES)
}

function digitsOf(words: string): string {
  return Array.from(words.matchAll(/\S+/g), ([word]) => ENGLISH.get(word) ?? word).join('')
}

function isNumber(word: string): boolean {
  return ENGLISH.has(word) || /^\d/.test(word)
}

/** Whether an English word, or an East Asian character, is one of a number. */
export function isNumberWord(word: string): boolean {
  return ENGLISH.has(word) || EAST_ASIAN.has(word) || word in ENGLISH_SCALES || word in EAST_ASIAN_SCALES
}

function partOf(token: string): SpokenPart | null {
  if (/^\d/.test(token)) {
    const written = token.replaceAll(',', '')
    return { value: Number(written), digits: written.replace(/\.(?=\d{3}$)/, ''), isScale: false, isCertain: true }
  }
  const scale = ENGLISH_SCALES[token] ?? EAST_ASIAN_SCALES[token]
  const value = scale ?? ENGLISH.get(token) ?? EAST_ASIAN.get(token)
  if (value === undefined) return null
  const isCertain = ENGLISH.has(token) && !MAYBE_NO_NUMBER.test(token)
  return { value, digits: String(value), isScale: scale !== undefined, isCertain }
}

function describe(parts: readonly SpokenPart[]): SpokenNumber {
  // Nobody reads "twenty" in 이십 as two and ten.
  const pieces = parts.some(({ isScale }) => isScale) ? [String(sumUp(parts))] : joinTens(parts)
  return {
    digits: pieces.join(''),
    // "Five euros fifty"
    pieces: pieces.flatMap((piece) => piece.split(/\.(?=\d\d$)/)).map((piece) => piece.replace(/^0+(?=\d)/, '')),
    // "One hundred"
    isCertain: parts.some(({ isCertain }) => isCertain) || (parts[0]?.value === 1 && parts[1]?.isScale === true),
  }
}

/** "Eighty four" is one piece. */
function joinTens(parts: readonly SpokenPart[]): string[] {
  const pieces: string[] = []
  for (const { value, digits } of parts) {
    const last = pieces.at(-1) ?? ''
    if (/^[2-9]0$/.test(last) && value > 0 && value < 10) pieces[pieces.length - 1] = `${last[0]}${value}`
    else pieces.push(digits)
  }
  return pieces
}

function koreanSum(syllables: string): number {
  return sumUp(Array.from(syllables, partOf).filter((part) => part !== null))
}

function koreanValue(tens: string | undefined, unit: string | undefined): number {
  const units = unit ? KOREAN_UNITS.findIndex((names) => names.includes(unit)) + 1 : 0
  return (tens ? KOREAN_TENS.indexOf(tens) + 1 : 0) * 10 + units
}
