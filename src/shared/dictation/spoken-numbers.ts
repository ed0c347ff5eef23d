/** A number as it stands in a text. Spoken ones may be meant in several ways: "four fifteen" is 4:15, or 4 and 15. */
interface SpokenNumber {
  readings: string[]
  pieces: string[]
  /** "One", "second" and 이 mean a number only at times. */
  isCertain: boolean
}

interface Part {
  value: number
  digits: string
  /** Multiplies what stands before it, such as "thousand". */
  isScale: boolean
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
const QUARTER_TO = /\bquarter to (\p{L}+)/gu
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
  '입니|이에요|이었|이라|이면|이고|이니|인데|이나|이서|까지|부터|뿐|정도|이상|이하|이내|마다|에서|에는|에도'
const SHORT_ENDING = '[이가은는을를에도만로으과와랑쯤씩째예야요고면나라하반경]|의(?!\\p{L})|짜리|보다|밖에'
/** 네 is "yes" as well: 네 개발은 끝났어요. */
const YES = `네\\s(?!시간|개월)(?:${COUNTED})(?!${SHORT_ENDING}|${LONG_ENDING})\\p{L}`
const KOREAN = new RegExp(
  `(?<!\\p{L})(?!${YES})(?:(스무)|(${KOREAN_TENS.join('|')})?(${KOREAN_UNITS.flat().join('|')})?)(?=\\s?(?:${COUNTED})(?!(?!${LONG_ENDING})\\p{L}{3}))`,
  'gu',
)
/** The 일 of 십오일 is no one, but a day. */
const KOREAN_DAY =
  /([일이삼사오육칠팔구십백]+(?=\s일(?:[이은에]|까지|동안|간|\s|$))\s|월\s?[일이삼사오육칠팔구십]{1,3}|십[일이삼사오육칠팔구]|\d)일/g
/** 구십이고 is "is ninety", not "ninety two". */
const KOREAN_IS = /(?<=[\d영공일이삼사오육칠팔구십백천만억])이(?=고|며|에요|었|라|지|니|다|야)/g
const KOREAN_POINT =
  /(?<!\p{L})([영일이삼사오육칠팔구십백천만억]+)\s?점\s?([영일이삼사오육칠팔구]+)(?=\s|도|배|퍼센트|프로|$)/gu
/** These syllables mean anything, but not before what is counted. */
const KOREAN_AMOUNT =
  /(?<!\p{L})[일이삼사오육칠팔구십백천만억]{2,}(?=\s?(?:원|퍼센트|프로|분|명|킬로|미터)(?!\p{L}{3}))/gu
/** The dot of "19.30 Uhr", "alle 19.30", "kl. 19.30" and "19.30 น." */
export const DOTTED_TIME =
  /(?<=(?<![\d.,])(?:[01]?\d|2[0-4]))\.(?=[0-5]\d\s?(?:uhr|uur|h|น)(?!\p{L}))|(?<=(?<!\p{L})(?:alle|dalle|ore|las|klo?\.?|pukul|jam|godz\.?) (?:[01]?\d|2[0-4]))\.(?=[0-5]\d(?![\d.]\d|\s?[€%]))/gu

/** "1.250,50", "1 250,50" and "1,250.50" */
export const AMOUNT = /(?<![\d.,])\d{1,3}([., ])\d{3}(?:\1\d{3})*(?!\1)[.,]\d{1,2}(?![\d.,]*\d)/g
export const withPoint = (amount: string) => amount.replace(/[., ](?=\d{3})/g, '').replace(',', '.')

const CHINESE = '一二三四五六七八九'
/** 一点 is "a little", 十分 "very", 三五年 some years, and 千百人 many people. */
const CHINESE_AMOUNT = new RegExp(
  `(?<![${CHINESE}十百千万萬])(?:(?!千百)[${CHINESE}十百千万萬]{2,}(?<!(?<![${CHINESE}])[${CHINESE}]{2})|[二三四五六七八九十两兩俩])(?=(?:[点點时時号號日月元円块塊人名岁歳个個]|年(?![代半])))`,
  'g',
)
/** 三点七 is as often an hour. */
const CHINESE_POINT = new RegExp(
  `(?:百分之([零${CHINESE}十]+)[点點]|(?<![零${CHINESE}十百])([零${CHINESE}十百]+)[点點](?=[零${CHINESE}]+[倍度米公万萬亿億元块塊]))([零${CHINESE}]+)`,
  'g',
)
/** 周三十点 is 10 on a Wednesday. */
const CHINESE_DAY = /(?<=周|週|星期|[礼禮]拜)[一二三四五六](?=[一二三四五六七八九十两兩]+[点點]|\s?\d)/g
const CERTAIN = '¤'

/** Thai and Vietnamese numbers are made as the Chinese ones, and mean them only beside what is counted. */
const [THAI, VIETNAMESE] = [
  [
    'ศูนย์ หนึ่ง สอง สาม สี่ ห้า หก เจ็ด แปด เก้า สิบ ร้อย พัน หมื่น แสน ล้าน ยี่ เอ็ด',
    '零 一 二 三 四 五 六 七 八 九 十 百 千 万 十万 million 二 一',
  ],
  [
    // "Không" is zero, and far more often "not".
    'một hai ba bốn năm sáu bảy tám chín mười trăm nghìn ngàn triệu tỷ tư mốt lăm mươi',
    '一 二 三 四 五 六 七 八 九 十 百 千 千 million billion 四 一 五 十',
  ],
].map(([words = '', signs = '']) => {
  const values = signs.split(' ')
  return new Map(words.split(' ').map((word, index) => [word, ` ${values[index]} `]))
}) as [Map<string, string>, Map<string, string>]
const [THAI_WORD, VIETNAMESE_WORD] = [THAI, VIETNAMESE].map((words) => `(?:${[...words.keys()].join('|')})`)
const SOUTH_EAST_ASIAN_WORD = new RegExp(`${THAI_WORD}|${VIETNAMESE_WORD}`, 'g')
/** All words of a number, and whether it tells an hour or something is counted. "Thứ năm tuần sau" is next Thursday. */
const SOUTH_EAST_ASIAN_AMOUNT = new RegExp(
  [
    `(บ่าย|ตี)?${THAI_WORD}+(?=(\\s?(?:โมง|นาที|ชั่วโมง|วัน|คน|เดือน|ปี|บาท|ครั้ง|สัปดาห์))?)`,
    `(?<!\\p{L}|thứ )${VIETNAMESE_WORD}(?: ${VIETNAMESE_WORD})*(?!\\p{L})(?=( (?:giờ|phút|ngày|tháng|tuần|năm|người|cái|đồng|tuổi)(?!\\p{L}))?)`,
  ].join('|'),
  'gu',
)
/** The word for five, which is also "year": "năm hai nghìn". */
const VIETNAMESE_YEAR = /^năm (?!mươi|trăm|nghìn|ngàn|triệu|tỷ)|(?<=\S) năm$/
const IS_LARGE = /\S (?:mươi|trăm|nghìn|ngàn|triệu|tỷ)|.(?:สิบ|ร้อย|พัน|หมื่น|แสน|ล้าน)/
const SOUTH_EAST_ASIAN_SCALE = /(?<=\d\s?)(?:พัน|หมื่น|แสน|ล้าน|(?:nghìn|ngàn|triệu|tỷ)(?!\p{L}))/gu
const inSigns = (word: string) => THAI.get(word) ?? VIETNAMESE.get(word) ?? word
/** Thais count the hours of the evening from six. */
const THAI_EVENING = /([1-5]|หนึ่ง|สอง|สาม|สี่|ห้า)\s?ทุ่ม/g

/** Korean numbers begin a word; the same syllables inside of one mean anything. */
const TOKEN =
  /¤|\d+(?:,\d{3})+(?!\d)|\d+(?:\.\d+)?|(?<![\p{L}])[영일이삼사오육륙칠팔구공십백천만억]+|(?<=\d)[십백천만억]+|\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{M}])+|[.!?。？！;]\s/gu

/** The numbers of a text in digits, and in English, Korean, Chinese and Japanese words. */
export function numbersIn(text: string): SpokenNumber[] {
  const numbers: Part[][] = []
  let run: Part[] = []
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
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(DOTTED_TIME, ':')
      .replace(AMOUNT, withPoint)
      // The numbers of a list, and full hours.
      .replace(/^\s*\d{1,2}[.)]\s/gm, '')
      .replace(/(\d):00\b/g, '$1')
      .replace(/오(?=[전후])/g, '')
      .replace(/(?<![\p{L}\d])(\p{L}+|\d+) and a half\b/gu, (words, number) =>
        isNumber(number) ? `${number} point 5` : words,
      )
      .replace(POINT, (words, whole, part) =>
        isNumber(whole) ? `${ENGLISH.get(whole) ?? whole}.${digitsOf(part)} ` : words,
      )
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
      .replace(
        THAI_EVENING,
        (_, hour: string) => `; ${18 + (EAST_ASIAN.get(THAI.get(hour)?.trim() ?? '') ?? Number(hour))} `,
      )
      .replace(/(?<=triệu )rưỡi/g, 'năm trăm nghìn ')
      .replace(SOUTH_EAST_ASIAN_SCALE, inSigns)
      .replace(SOUTH_EAST_ASIAN_AMOUNT, (amount, ...counted: unknown[]) => {
        const isCertain = counted.slice(0, 3).some(Boolean) || IS_LARGE.test(amount) || VIETNAMESE_YEAR.test(amount)
        return `; ${amount.replace(VIETNAMESE_YEAR, '').replace(SOUTH_EAST_ASIAN_WORD, inSigns)} ${isCertain ? CERTAIN : ''} ; `
      })
      .replace(/(?<=시\s?)반(?!\p{L})|(?<=시\s?)반(?=에|쯤|까지|부터|이)/gu, ' 30')
      .replace(QUARTER_TO, (words, hour) =>
        ENGLISH.has(hour) ? `${((ENGLISH.get(hour) ?? 0) + 11) % 12 || 12} 45` : words,
      )
      .replace(KOREAN, (word, twenty, tens, unit) => (word ? ` ${twenty ? 20 : koreanValue(tens, unit)} ` : ''))
  )
}

/** Those that another text doesn't have, however it writes them. */
export function numbersMissing(numbers: readonly SpokenNumber[], among: readonly SpokenNumber[]): SpokenNumber[] {
  const known = new Set(among.flatMap(({ readings, pieces }) => [...readings, ...pieces]))
  const digits = among.map(({ readings }) => readings.at(-1)).join('')
  return numbers.filter(
    ({ readings, pieces, isCertain }) =>
      isCertain &&
      !readings.some((reading) => known.has(reading)) &&
      !(isDialled(pieces) ? digits.includes(pieces.join('')) : pieces.every((piece) => known.has(piece))),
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

/**
 * German, French, Spanish, Portuguese, Italian and Russian ones from two to twenty, then the tens, without accents. In
 * place of those that are made of others, or are English words as well, there is a dash.
 */
const FOREIGN = new Map(
  [
    'zwei drei vier funf sechs sieben acht neun zehn elf zwolf dreizehn vierzehn funfzehn sechzehn siebzehn achtzehn neunzehn zwanzig dreißig vierzig funfzig sechzig siebzig achtzig neunzig',
    'deux trois quatre cinq - sept huit neuf dix onze douze treize quatorze quinze seize - - - vingt trente quarante cinquante soixante septante huitante nonante',
    'dos tres cuatro cinco seis siete ocho nueve diez - doce trece catorce quince dieciseis diecisiete dieciocho diecinueve veinte treinta cuarenta cincuenta sesenta setenta ochenta noventa',
    'dois - quatro - - sete oito nove dez - doze - catorze - dezesseis dezessete dezoito dezenove vinte trinta quarenta cinquenta sessenta - oitenta -',
    '- - quattro cinque - sette otto nove dieci undici dodici tredici quattordici quindici sedici diciassette diciotto diciannove venti trenta quaranta cinquanta sessanta settanta ottanta novanta',
    'два три четыре пять шесть семь восемь девять десять одиннадцать двенадцать тринадцать четырнадцать пятнадцать шестнадцать семнадцать восемнадцать девятнадцать двадцать тридцать сорок пятьдесят шестьдесят семьдесят восемьдесят девяносто',
    'двух трех четырех пяти шести семи восьми девяти десяти одиннадцати двенадцати тринадцати четырнадцати пятнадцати шестнадцати семнадцати восемнадцати девятнадцати двадцати тридцати сорока пятидесяти шестидесяти семидесяти восьмидесяти девяноста',
    'zwo',
    'duas',
    'две',
  ].flatMap((words) =>
    words.split(' ').map((word, index) => [word, index < 19 ? index + 2 : (index - 16) * 10] as const),
  ),
)
FOREIGN.delete('-')
/** "Fünfundzwanzig", "veinticinco" */
const FOREIGN_COMPOUND = /^(?:(\p{L}+)und(\p{L}+[zß]ig)|(veint)i(\p{L}+))$/u
/** Parts of numbers, and of hours. */
const WITHOUT_KNOWN_VALUE =
  /^(?:eins|komma|halb|viertel|\p{L}*(?:hundert|tausend)\p{L}*|demie|quart|mille|cuarto|mil|(?:dos|tres|cuatro|quatro|seis|sete|ocho|oito|nove)ci?ent[oa]s|mezza|mila|тысяч\p{L}*|полов\p{L}*)$/u

const IRREGULAR_ORDINALS: Record<string, string> = {
  er: 'eins',
  drit: 'drei',
  sech: 'sechs',
  sieb: 'sieben',
  ach: 'acht',
}

/** "Drei" for "dritten", and "vierzehn" for "vierzehnter"; any other word as it is. */
export function withoutOrdinalEnding(word: string): string {
  const stem = /^(\p{L}{2,}?)s?te[mnrs]?$/u.exec(word)?.[1]
  const cardinal = stem && (IRREGULAR_ORDINALS[stem] ?? stem)
  return cardinal && !FOREIGN.has(word) && isForeignNumberWord(cardinal) ? cardinal : word
}

export function isForeignNumberWord(word: string): boolean {
  return WITHOUT_KNOWN_VALUE.test(word) || foreignValueOf(word) !== undefined
}

/** "Zwölftausendvierhundert" */
const GERMAN_SCALES = [
  { parts: /^(\p{L}*?)tausend(?:und)?(\p{L}*)$/u, scale: 1000 },
  { parts: /^(\p{L}*?)hundert(?:und)?(\p{L}*)$/u, scale: 100 },
]

function germanScaleValue(word: string): number | undefined {
  for (const { parts, scale } of GERMAN_SCALES) {
    const [, times, rest] = parts.exec(word) ?? []
    if (times === undefined || rest === undefined) continue
    const [factor, more] = [times ? valueOfPart(times) : 1, rest ? valueOfPart(rest) : 0]
    return factor === undefined || more === undefined ? undefined : factor * scale + more
  }
}

const valueOfPart = (word: string) => (/^eins?$/.test(word) ? 1 : foreignValueOf(word))

export function foreignValueOf(given: string): number | undefined {
  const word = withoutOrdinalEnding(given)
  const large = germanScaleValue(word)
  if (large !== undefined) return large
  const [, ones = '', tens = '', twenty, more = ''] = FOREIGN_COMPOUND.exec(word) ?? []
  const unit = FOREIGN.get(ones || more) ?? (/^(?:ein|un[oa]?)$/.test(ones || more) ? 1 : undefined)
  const ten = twenty ? 20 : FOREIGN.get(tens)
  return unit && ten ? ten + unit : FOREIGN.get(word)
}

const GERMAN_TIME = /(?<!\p{L})(halb|dreiviertel|viertel (?:vor|nach)) (\p{L}+|\d+)(?![\p{L}\d])/giu
const GERMAN_MINUTES: Record<string, number> = { halb: 30, 'viertel nach': 15 }

/** "Halb neun" is 8:30, or 20:30. */
export function replaceGermanTimes(
  text: string,
  write: (morning: string, evening: string, words: string) => string,
): string {
  return text.replace(GERMAN_TIME, (words: string, given: string, named: string) => {
    const [part, name] = [given, named].map((each) => each.toLowerCase()) as [string, string]
    const hour = name === 'eins' ? 1 : (foreignValueOf(name.normalize('NFD').replace(/\p{M}/gu, '')) ?? Number(name))
    if (!hour) return words
    const begun = (hour + (part === 'viertel nach' ? 0 : 11)) % 12
    const minutes = GERMAN_MINUTES[part] ?? 45
    return write(`${begun}:${minutes}`, `${begun + 12}:${minutes}`, words)
  })
}

/** Whether a number may be what these words say: 25 for "vingt, cinq", and 15 for "drei". */
export function maySay(words: readonly string[], number: number): boolean {
  const values = words.map(foreignValueOf)
  return values.some((value, index) => {
    if (value === undefined) return true
    const [next = 0, third = 0, last = 0] = values.slice(index + 1)
    return [value, value + next, value * next + third, value * next + third + last, value + 12].includes(number)
  })
}

function partOf(token: string): Part | null {
  if (/^\d/.test(token)) {
    const written = token.replaceAll(',', '')
    return { value: Number(written), digits: written.replace('.', ''), isScale: false, isCertain: true }
  }
  const scale = ENGLISH_SCALES[token] ?? EAST_ASIAN_SCALES[token]
  const value = scale ?? ENGLISH.get(token) ?? EAST_ASIAN.get(token)
  if (value === undefined) return null
  const isCertain = ENGLISH.has(token) && !MAYBE_NO_NUMBER.test(token)
  return { value, digits: String(value), isScale: scale !== undefined, isCertain }
}

function describe(parts: readonly Part[]): SpokenNumber {
  // Nobody reads "twenty" in 이십 as two and ten.
  const pieces = parts.some(({ isScale }) => isScale) ? [String(sumUp(parts))] : joinTens(parts)
  return {
    readings: [String(sumUp(parts)), pieces.join('')],
    pieces: pieces.map((piece) => piece.replace(/^0+(?=\d)/, '')),
    isCertain: parts.some(({ isCertain }) => isCertain),
  }
}

/** "Two hundred fifty thousand": a scale multiplies all that is smaller than itself. */
function sumUp(parts: readonly Part[]): number {
  const sums: number[] = []
  for (const { value, isScale } of parts) {
    let counted = 0
    while (isScale && (sums.at(-1) ?? value) < value) counted += sums.pop() ?? 0
    sums.push(isScale ? (counted || 1) * value : value)
  }
  return Math.round(sums.reduce((sum, value) => sum + value, 0) * 1000) / 1000
}

/** "Eighty four" is one piece. */
function joinTens(parts: readonly Part[]): string[] {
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
