import { textLanguageOf } from '../language/text-language.ts'
import { detectSentenceRegister } from '../typing/text/writing-context.ts'
import { RUSSIAN_TIME, replaceGermanTimes, withPlainSigns } from './number-words.ts'
import { latinWords, lettersOf, unitsOf } from './same-words.ts'
import { numbersIn, numbersMissing, repeatedNumbers } from './spoken-numbers.ts'
import { monthsIn, NAMES_PART } from './unsaid-numbers.ts'

/**
 * Whether a text that has the words of another one also says the same: its numbers, what it denies, who speaks to whom,
 * and whether it asks, orders or tells. `meant` is what was said without the words taken back, `denied` what must
 * still be denied.
 */
export function claimsTheSame(
  said: string,
  { meant, denied }: { meant: string; denied: string },
  text: string,
): boolean {
  return (
    hasSameNumbers(withGermanTimes(said, text), withGermanTimes(meant, text), text) &&
    hasSameDays(said, meant, text) &&
    hasSameMonths(said, text) &&
    hasSameSides(said.toLowerCase(), meant.toLowerCase(), text.toLowerCase()) &&
    isSameClaim(said, denied, text) &&
    speaksAlike(said, text)
  )
}

/** "Halb neun" as the text has it: 8:30, 20:30, or the same words. */
function withGermanTimes(said: string, text: string): string {
  return replaceGermanTimes(said, (morning, evening, words) => {
    const [, part = ''] = /^(.+ )/.exec(words) ?? []
    return text.toLowerCase().includes(part.toLowerCase()) ? words : text.includes(evening) ? evening : morning
  })
}

const HALVES_OF_DAY = [
  /\d\s?a\.?m\b|\b(?:a\.?m|morning|morgens|vormittags?|matin)\b|(?<!a)manhã|утра|오전|아침|午前|上午|早上|朝|ตอนเช้า|sáng/iu,
  /\d\s?p\.?m\b|\b(?:p\.?m|afternoon|evening|night|noon|tonight|(?:nachmittag|abend)s?|soir|tarde|noche|noite)\b|après-midi|вечера|(?<!\p{L})(?:(?:в|к|до|с|на) (?:[\p{L}\d]+ ){1,2}дня|(?:десят|одиннадцат|1[01])\p{L}*(?: час\p{L}*)? ночи)(?!\p{L})|오후|저녁|밤|午後|下午|晚上|夜|บ่าย|เย็น|chiều|tối/iu,
] as const

/** "Um acht Uhr abends" may be written as "um 20 Uhr", "kilo y medio" as "1,5 kg", and "a quarter cup" as "1/4 cup". */
function withNumbersAsSaid(said: string, numbers: ReturnType<typeof numbersIn>, text: string): string {
  const isAfternoon = HALVES_OF_DAY[1].test(said) || RUSSIAN_TIME.test(said)
  const known = new Set(numbers.flatMap(({ digits, pieces }) => [digits, ...pieces]))
  const inPlace = (number: string, whole: string, half?: string) => {
    if (known.has(number.replace(',', '.'))) return number
    if (half) return !NAMES_PART.test(said) ? number : Number(whole) < 2 ? '' : whole
    return isAfternoon && Number(whole) > 12 && Number(whole) < 24 ? String(Number(whole) - 12) : number
  }
  return withPlainSigns(text)
    .replace(/(?<![\d/])([1-3])\/([234])(?![\d/])/g, (words, part, of) =>
      PARTS[of]?.test(said) ? `${part}⁄${of}` : words,
    )
    .replace(/(?<=\d)\/(\d{1,2})(?!\d)/g, (words, month) => (monthsIn(said).includes(Number(month)) ? '' : words))
    .replace(
      /(?<![\d.,:⁄])(\d+)([.,]5)?(?![\d⁄]| \d⁄|[.,]\d{3}|[.,]?\d* ?(?:mi[ol]|mrd|mld|м(?:лн|лрд|илл)|triệu|t[ỷỉ]|ngh?[àì]n|ล้าน))/gi,
      inPlace,
    )
}

const PARTS: Record<string, RegExp> = {
  2: /half|halb|demi|medi[oa]|mei[oa]|mezz|пол|반|半|二分|2分|ครึ่ง|nửa|rưỡi/i,
  3: /third|drittel|tiers|terci|terç|terz|трет|삼분|三分|3分|ส่วนสาม|phần ba/i,
  4: /quarter|viertel|quart|cuarto|четверт|사분|四分|4分|ส่วนสี่|phần tư/i,
}

/** "88 12 40" may be one number, "88, 12 and 40" are three. */
const LIST_OF_NUMBERS = /\d(?:,? and) \d{1,3}(?!\d)/

function hasSameNumbers(said: string, meant: string, text: string): boolean {
  const before = numbersIn(said)
  const written = withNumbersAsSaid(said, before, text)
  const parts = new Set(written.match(/\d⁄[234]/g))
  const saidParts = withPlainSigns(said)
  if (![...parts].every((part) => PARTS[part.slice(-1)]?.test(said) || saidParts.includes(part))) return false
  const after = numbersIn(written)
  if (numbersMissing(numbersIn(meant), after).length > 0) return false
  if (isShuffled(before, after)) return false
  // "Two" and 二 may count nothing, unless another number stands in their place.
  const isAny = () => true
  const isReplaced = numbersMissing(after, before, isAny).length > 0 || repeatedNumbers(after, before).length > 0
  if (isReplaced && numbersMissing(numbersIn(meant), after, isAny).length > 0) return false
  if (LIST_OF_NUMBERS.test(text) && !/\d and \d|(?:^|[^\d\s]) and /.test(said)) return false
  if (HALVES_OF_DAY.some((half) => half.test(text) && !half.test(said))) return false
  return numbersMissing(after, before).length === 0
}

const WITH_COMMA_IN_THOUSANDS = ['en', 'ko', 'ja', 'zh', 'zh-TW', 'th']

/** "1 250" */
const BLANK_IN_THOUSANDS = /(?<=(?<![\d.,])\d{1,3}(?:[ \u00a0\u202f]\d{3})*)[ \u00a0\u202f](?=\d{3}(?!\d))/g

/** "5,5" is no 55, and in German "12.450" no "12,450". */
export function hasSameFractions(said: string, text: string): boolean {
  const sign = WITH_COMMA_IN_THOUSANDS.includes(textLanguageOf(said)) ? ',' : '.'
  // Whoever has "15 000" may mean "15,000" or "15.000".
  const thousands = new RegExp(`[${said.search(BLANK_IN_THOUSANDS) >= 0 ? '.,' : sign}](?=\\d{3}(?!\\d))`, 'g')
  const valuesIn = (of: string) =>
    Array.from(of.replace(BLANK_IN_THOUSANDS, '').matchAll(/\d+(?:[.,]\d+)*/g), ([written]) => ({
      digits: written.replace(/\D/g, ''),
      value: Number(written.replace(thousands, '').replace(',', '.')),
    })).filter(({ value }) => !Number.isNaN(value))
  const before = Map.groupBy(valuesIn(said), ({ digits }) => digits)
  return valuesIn(text).every(({ digits, value }) => {
    const same = before.get(digits)
    return !same || same.some((number) => number.value === value)
  })
}

/** "Eight at six" for "six at eight". */
function isShuffled(...numbers: [ReturnType<typeof numbersIn>, ReturnType<typeof numbersIn>]): boolean {
  const [before, after] = numbers.map((each) => each.map(({ digits }) => digits)) as [string[], string[]]
  return String(before) !== String(after) && String(before.toSorted()) === String(after.toSorted())
}

const NEAR_DAYS =
  'today tomorrow yesterday tonight 그제 어제 오늘 내일 모레 글피 주말 weekend 今日 明日 昨日 今天 明天 昨天 heute gestern demain hier hoy mañana ayer hoje amanhã ontem сегодня завтра вчера'
let days: string[] | undefined

/** Days are as easily mistaken as numbers, and as bad. */
function hasSameDays(said: string, meant: string, text: string): boolean {
  days ??= [
    ...NEAR_DAYS.split(' '),
    ...['en', 'ko', 'ja', 'zh', 'de', 'fr', 'es', 'pt', 'ru', 'vi', 'th'].flatMap((language) => {
      const format = new Intl.DateTimeFormat(language, { weekday: 'long', timeZone: 'UTC' })
      return Array.from({ length: 7 }, (_, day) => format.format(day * 86_400_000).toLowerCase())
    }),
  ]
  const [before, least, after] = [said, meant, text].map((each) =>
    each
      .toLowerCase()
      .replace(CHINESE_DAY, '星期')
      .replaceAll('星期天', '星期日')
      .replace(/(?<=thứ )[2-7](?!\d)/g, (day) => VIETNAMESE_DAYS[Number(day) - 2] ?? day),
  ) as [string, string, string]
  return days.every((day) => {
    const short = day.replace(LONG_DAY, '')
    return after.includes(day) ? before.includes(short) : !least.includes(day) || after.includes(short)
  })
}

const VIETNAMESE_DAYS = ['hai', 'ba', 'tư', 'năm', 'sáu', 'bảy']
/** Most people say "sexta" for "sexta-feira", and "พฤหัส" for "วันพฤหัสบดี". */
const LONG_DAY = /-feira$|^วัน|บดี$/g

/** 周五 is 星期五, and 每周一次 once a week. */
const CHINESE_DAY = /(?:周|週|[礼禮]拜)(?=[一二三四五六日天](?![次个個天年]))/g

/** Where the text names months at all: "10.3." is the tenth of March. */
function hasSameMonths(said: string, text: string): boolean {
  const [before, after] = [monthsIn(said), monthsIn(text)]
  return before.length === 0 || after.every((month) => before.includes(month))
}

const CURRENCIES = [/\$|dollar|bucks|달러/, /€|\beuros?\b|유로/, /£|\bpounds?\b|파운드/, /¥|\byen\b|円|엔화/]

/** The words of a sentence that turn its meaning most, beside its numbers. */
const OPPOSITES = [
  /\bbefore\b/,
  /\bafter\b/,
  /\b(?:unless|except)\b/,
  /\boutside\b/,
  /\binside\b/,
  /\btwice\b/,
  /\bminus\b|(?<!\p{L})минус(?!\p{L})|(?<!\S)[-−]\d|\d[-−](?![\p{L}\d]|\s(?:bis|und|oder|to|and|or)\s\d)|영하|마이너스/u,
  /식전/,
  /식후/,
  /已经|已經/,
  /왼쪽|좌측/,
  /오른쪽|우측/,
  /찬성/,
  /반대/,
  /(?<!\p{L})닫/u,
  /(?<!\p{L})(?:열어|열고|열면|여세요)/u,
  /\bbevor\b/,
  /\bnachdem\b/,
  /\blinks\b/,
  /\brechts\b/,
]

function hasSameSides(said: string, meant: string, text: string): boolean {
  const isNamed = CURRENCIES.some((currency) => currency.test(said))
  if (isNamed && CURRENCIES.some((currency) => currency.test(text) && !currency.test(said))) return false
  return OPPOSITES.every((word) => (word.test(text) ? word.test(said) : !word.test(meant)))
}

/**
 * What denies in languages that are told from others only here: Dutch and Scandinavian; Slavic, Hungarian and Romanian;
 * Finnish and Indonesian; Turkish; Greek, Arabic, Persian, Hebrew and Hindi.
 */
export const DENIED_ELSEWHERE = `(?:${[
  'niet|geen|nooit|inte|ing[ae][nt]?|aldrig?|ikke',
  String.raw`nie|ne mo[gž]\p{L}+|ne\p{L}{0,2}[áíôůž]\p{L}*|nem|nincs\p{L}*|nu (?:pot|poate|știu|este|vreau)`,
  'ei ole|e[nt] (?:ole|voi|tiedä|pysty)|tidak|bukan|jangan|belum',
  String.raw`(?:yap|ed|gel|gid|ol|al|ver|bul|kal|gör)[ae]m[ae][mz]|\p{L}+m[ıiuü]yor\p{L}*|değil\p{L}*|(?<=\p{L} )yok`,
  String.raw`δεν|ل[امن]|ليس\p{L}*|نمی\p{L}*|לא|नहीं`,
].join('|')})(?![\\p{L}\\p{M}])`

/** What turns a sentence in small letters into its opposite. "No" that only begins one doesn't. */
const NEGATION = new RegExp(
  [
    String.raw`(?<!\p{L})(?:not|never|none|nobody|nothing|nowhere|neither|hardly|without|cannot|out of|unable|impossible|un(?:important|necessary|likely|clear|happy|known|available)|ain|(?:do|does|did|is|are|was|were|has|have|had|ca|wo|could|would|should|must|need)n['’]?t)(?!\p{L})`,
    String.raw`(?<!\b(?:yeah|oh)\s)(?<!\p{L})no(?=\s\p{L})(?!\s(?:i|i['’]m|we|you|that|that['’]s|it|it['’]s|he|she|they|the|this|thanks?|problem|worries|wait|sorry|but|and|no)(?!\p{L}))`,
    String.raw`(?<!\p{L})(?:nichts?|kein\p{L}*|nie|niemand|kaum|ohne|pas|jamais|rien|aucune?|n[aã]o|nunca|nada|nadie|ninguém|sin|sans|non|niente|nessuno|senza|sem|jamás|d[ií]ficilmente|не|нету?|ни\p{L}*|(?:вряд|едва) ли|без(?!\s(?:четверти|пяти|десяти|пятнадцати|двадцати|\d)(?!\p{L}))|không(?! trăm(?!\p{L}))(?!(?: (?:không|một|hai|ba|bốn|năm|sáu|bảy|tám|chín)){2})|chưa|chẳng|đừng|khó (?:mà|có thể))(?!\p{L})`,
    String.raw`(?<!\p{L})(?:안|못)(?=\s|하|해|했|돼|됐|되|됩|먹|가|갔|와|왔|봤|받|줘|좋)|않|못하|못했|못해|못할|못합|없|아닙|아니(?=에요|예요|야|라|고|다|었|지)|아닌|불가능|불필요`,
    'ない|ません|なく|なかった|不|没|沒|未|无|無|ไม่',
    `(?<!\\p{L})${DENIED_ELSEWHERE}`,
  ].join('|'),
  'gu',
)

function isSameClaim(said: string, meant: string, text: string): boolean {
  const [most, least, count] = [said, meant, text].map(countNegations) as [number, number, number]
  return count >= least && count <= most
}

export function denies(text: string): boolean {
  return countNegations(text) > 0
}

/** "He don't know nothing" denies once, and so does what was said twice. */
function countNegations(text: string): number {
  const plain = text.toLowerCase().replace(/(?<=(?:n['’]t|not)(?!\p{L})[^.!?]*)neither/gu, 'either')
  const once = plain.replace(/(?<!\p{L})(\p{L}[\p{L}'’ ]{1,30})[,،]? (?:(?:u[hm]+|eh|äh|euh) )?\1(?!\p{L})/gu, '$1')
  return (
    once
      .replace(
        /(n['’]?t|not|never|ain['’]?t) (\S+ ){1,2}(?:no|nothing|nobody|none|never|pas|rien|jamais)(?!\p{L})/gu,
        '$1 $2',
      )
      .match(NEGATION)?.length ?? 0
  )
}

const FIRST_PERSON =
  /^(?:i|me|my|mine|we|us|our|ours|ich|mich|mir|mein\w*|wir|uns|unser\w*|je|j|moi|mon|nous|notre|nos|yo|mi|nosotros|eu|meu|minha|nós|я|меня|мне|мной|мой|моя|мы|нас|нам|tôi|mình)$/
const SECOND_PERSON =
  /^(?:you|your|yours|dich|dir|dein\w*|ihnen|vous|votre|vos|toi|usted|ustedes|você|vocês|ты|тебя|тебе|вы|вас|вам|ваш\p{L}*|bạn)$/u
/** Whoever says 저 of himself speaks politely. */
const KOREAN_PERSONS = [
  /^(?:나(?:는|도|를|한테|만|랑)?|난|내|내가|날)$/,
  /^(?:너(?:는|도|를|한테|만|랑|희\p{L}*)?|넌|널|네가|니가|당신\p{L}*)$/u,
  /^(?:저(?:는|도|를|한테|만|희\p{L}*)?|전|제|제가)$/u,
]
const IN_PASSING = /\b(?:you know|i mean|i guess|if you will)\b/g
/** How answers begin, and letters. */
const REPLIES =
  /^[^\p{L}\p{N}]*(?:(yes|no|sure|certainly|of course|hi|hello|dear|thank you|sorry|i'm sorry|ja|nein|natürlich|gerne|hallo|liebe\w*|oui|non|bien sûr|bonjour|sí|claro|hola|sim|да|нет|конечно|здравствуйте|네|예|응|알겠(?:어요?|습니다)|물론|안녕하세요|죄송합니다|はい|いいえ|もちろん|好的|是的|当然|您好|你好))(?!\p{L})/iu
/** 만나요 and 끝나요 tell as often as they ask. */
const ASKS =
  /[?？؟]|(?<!\p{L})혹시(?!\p{L})(?!.*면)|^누가\s|^[^\p{L}\p{N}]*(?:(?:hey|hi|so|and|okay|ok|um|well)[^\p{L}\p{N}]+)*(?:is|are|am(?=\si(?!\p{L}))|was|were|do|does|did|can|could|will|would|have|has|should|may|(?:what|when|where|who|whose|why|how|which)(?!\s(?:i|we|you|he|she|they|it)\s)|wie|was|wann|wo|wer|warum|welche\w*|kannst|können|quelle?s?|quand|où|comment|pourquoi|est-ce|qué|cuál|cuándo|dónde|cómo|когда|где|как|почему)(?![\p{L}'’])|(?:(?<![만끝떠어타화])나요|까요?|는지요?|은가요|는가요|인가요|을래요?|갈래요?|어때요?|ですか|ますか|ませんか|吗|嗎|呢)[^\p{L}\p{N}]*$/iu

/** Who speaks to whom, whether it asks or tells, and how politely. */
function speaksAlike(said: string, text: string): boolean {
  const reply = REPLIES.exec(text)?.[1]?.toLowerCase()
  if (reply && !said.toLowerCase().includes(reply.replace(/^i['’]m /, ''))) return false
  if (ASKS.test(said) && !/[?？؟]/.test(text) && !beginsAndEndsAlike(said, text)) return false
  if (!isSameKoreanTime(said, text)) return false
  return isWithin(personsIn(text), personsIn(said)) && isAsPolite(said, text) && keepsOpening(said, text)
}

function beginsAndEndsAlike(said: string, text: string): boolean {
  const [before, after] = [said, text].map((each) => lettersOf(each.replace(INTERJECTIONS, ''))) as [string, string]
  return before.slice(0, 4) === after.slice(0, 4) && before.slice(-2) === after.slice(-2)
}

function personsIn(text: string): number[] {
  const words =
    text
      .toLowerCase()
      .replace(IN_PASSING, ' ')
      .match(/[\p{L}\p{M}]+/gu) ?? []
  return words.flatMap((word) => (FIRST_PERSON.test(word) ? [1] : SECOND_PERSON.test(word) ? [2] : koreanPerson(word)))
}

/** "I'll pay" is no "I paid", and "send it" no "I'll send it". Endings with ㅆ tell what has happened, ㄹ게 promises. */
function isSameKoreanTime(said: string, text: string): boolean {
  const [before, after] = [said, text].map((of) => Array.from(of)) as [string[], string[]]
  const isPast = (syllable: string) => endingOf(syllable) === 20 && !'있겠'.includes(syllable)
  const isPromise = (syllable: string, index: number, all: string[]) =>
    syllable === '겠' || (endingOf(syllable) === 8 && all[index + 1] === '게')
  return after.some(isPast) === before.some(isPast) && (before.some(isPromise) || !after.some(isPromise))
}

/** The place of a syllable's last consonant among all. */
function endingOf(syllable: string): number {
  return (syllable.charCodeAt(0) - 0xac00) % 28
}

function koreanPerson(word: string): number[] {
  const index = KOREAN_PERSONS.findIndex((person) => person.test(word))
  return index === -1 ? [] : [index + 3]
}

function isWithin(part: readonly number[], whole: readonly number[]): boolean {
  let at = 0
  for (const item of whole) if (item === part[at]) at += 1
  return at === part.length
}

function isAsPolite(said: string, text: string): boolean {
  const [before, after] = [said, text].map((each) => POLITE[detectSentenceRegister(each) ?? ''])
  return before === undefined || after === undefined || before === after
}

const POLITE: Record<string, boolean> = { formal: true, polite: true, plain: false, casual: false }

/** "Send it" is an order, "It was sent" a claim: the word that begins a sentence says what kind it is. */
function keepsOpening(said: string, text: string): boolean {
  const [opening] = unitsOf(said.replace(INTERJECTIONS, ''))
  const [word = ''] = latinWords(said.replace(INTERJECTIONS, ''))
  if (!opening?.weight || (opening.weight < 2 && word.length < 3)) return true
  // "Sending it" and "he sends it" are no orders any more.
  const isBent = latinWords(text).some(
    (other) => other.startsWith(word) && /^(?:s|e?d|e?r|ing)$/.test(other.slice(word.length)),
  )
  return (
    (opening.weight < 2 || unitsOf(text).some(({ keys }) => keys.some((key) => opening.keys.includes(key)))) &&
    (!isBent || word.length < 3 || latinWords(text).includes(word))
  )
}

const INTERJECTIONS =
  /^(?:[^\p{L}\p{N}]*(?:u[hm]+|erm?|so|well|okay|ok|hey|oh|yeah|basically|actually|please|like|ähm?|also|naja|euh|ben|bah|alors|donc|bref|pues|bueno|este|eh|bom|então|tipo|(?:quer dizer|look|смотри(?:те)?)(?=,)|ну|вот|короче|значит|слушай(?:те)?|в общем|типа|allora|cioè|dus|alltså|altså|takže|deci|yani|şey|jadi|niin|δηλαδή|یعنی)(?![\p{L}'’]))+/iu
