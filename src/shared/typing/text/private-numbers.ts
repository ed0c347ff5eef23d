import { type PrivateKind, wordsFor } from '../private-words.ts'
import { isCard, isIban, isKoreanFirm, isSpaniard } from './check-digits.ts'
import { forSmallLetters } from './small-letters.ts'

/** Stands where a private number was. */
const HIDDEN = '…'
/** Meanwhile each sign of a number that is decided becomes one of these. */
const PRIVATE = '\ue000'
const ORDINARY = '\ue001'

/** Where a number begins and ends that is no part of a longer one. */
const FROM = `(?<![A-Z\\d${PRIVATE}]|\\d[-./ ])`
const TO = `(?![\\d${PRIVATE}]|[-./]\\d)`

const YEAR = '(?:19|20)\\d\\d'
const MONTH = '(?:0?[1-9]|1[0-2])'
const DAY = '(?:0?[1-9]|[12]\\d|3[01])'
const HOUR = '(?:[01]?\\d|2[0-3])'
const TIME = `${HOUR}[:.h][0-5]\\d(?::[0-5]\\d)?`
const DATE = ['-', '\\.', '/']
  .map((sign) => `${YEAR}${sign}${MONTH}${sign}${DAY}|${DAY}${sign}${DAY}${sign}(?:${YEAR}|\\d\\d)`)
  .join('|')
/** Also from one to another */
const DATES = `(?:${DATE})(?:[-/](?:${DATE})|[T ]+${TIME}|-\\d{4,6})?`
/** As in the names of files and the numbers of orders: "20261227-0012" */
const JOINED_DATE = `${YEAR}(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01])(?:[-_ ]?\\d{4,6})?`
/** "0900-1700" */
const HOURS = '(?:[01]\\d|2[0-3])[0-5]\\d ?[–-] ?(?:[01]\\d|2[0-3])[0-5]\\d'
/** "1914-1918", "2026年" */
const YEARS = `${YEAR}(?:(?: ?[년年])|(?:[ –/-]{1,3}${YEAR})+)`
const CURRENCY =
  '(?:[€$£¥₩₫฿₽元円원만억]|(?:won|euros?|dollars?|reais|руб\\p{L}*|บาท|đồng|KRW|EUR|USD|JPY|VND)(?!\\p{L}))'
const PRICE = `(?<=[€$£¥₩] ?)[1-9][\\d.,]*|${FROM}[1-9]\\d*(?:[ .,\u00a0\u202f]\\d+){0,5}(?= ?${CURRENCY})`
const AMOUNT = `(?:[1-9]\\d{0,2}(?:[.,'’]\\d{3})+|[1-9]\\d?(?:[ \u00a0\u202f]\\d{3})+)(?:[.,]\\d{1,2})?`
/** Also the address of a computer: "10.0.0.12" */
const VERSION = '(?:0|[1-9]\\d*)(?:[.,]\\d+|(?:\\.(?:0|[1-9]\\d{0,4})){2,})'

const CARD = '[2-6]\\d{3}([ .-]?)(?:\\d{4}\\1\\d{4}\\1\\d{1,7}|\\d{6}\\1\\d{5})'
const IBAN = '[A-Z]{2}\\d\\d ?[A-Z\\d]{4}(?: ?(?=[A-Z]{0,3}\\d)[A-Z\\d]{4}){1,6}(?: ?\\d[A-Z\\d]{0,2})?'
const SWISS = '756\\.\\d{4}\\.\\d{4}\\.\\d\\d'
const KOREAN_FIRM = '\\d{3}-\\d\\d-\\d{5}'
const SPANIARD = '(?:\\d{8}|[XYZ]\\d{7})-?[A-Z]'
/** Also a foreigner in Korea. The newer numbers have no check digit. */
const KOREAN = '\\d\\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\\d|3[01]) ?[-–]? ?[1-8]\\d{6}'
/** Of programs: "sk-…", "AKIA…", and whatever is as long and mixed as they */
const KEY =
  '(?=\\S*\\d)(?:(?:[sp]k|gh[a-z]|github_pat|xox[a-z])[-_][-_A-Z\\d]{16,}|(?:AKIA|AIza)[-_A-Z\\d]{16,}|(?=(?:[A-Z]*\\d){3})[A-Z\\d]{20,})'
const PASSPORT = '[A-Z]{1,2}(?:\\d{7,}[A-Z]?| ?\\d\\d ?\\d\\d ?\\d\\d ?[A-D])'
/** Letters and digits, of which five at least are digits */
const PAPER = '(?=[^\\d\\n]{0,5}\\d(?:[^\\d\\n]{0,3}\\d){4})[A-Z\\d]+(?:[ ./-]?[A-Z]{0,3}\\d[A-Z\\d]*){0,12}'
/** "+44 20 7946 0958", "030 1234567" */
const TELEPHONE = '[+(]*[+0](?:[ \u00a0./()–-]{0,2}\\d){7,}'
/** "415.555.2671" would else be a version. */
const AMERICAN_TELEPHONE = '[2-9]\\d\\d([-.])\\d{3}\\1\\d{4}'
/** As long as the numbers of telephones, accounts and cards: no score such as "21-19 18-21 21-15" */
const LONG = '(?=[\\d \u00a0./)–-]{0,20}\\d{3})[+(]*\\d(?:[ \u00a0./)–-]{0,2}\\d){8,}'
const SHORT_CODE = `(?!${YEAR}${TO})\\d{4}${TO}`
const CODE = `(?!\\d+00${TO})(?:\\d{5,8}|\\d{3}[ -]\\d{3}|\\d{4}[ -]\\d{4})${TO}`

/** Between a word and the number that it names: "PIN is 4821", "비밀번호는 4821", "passport no. M12345678". */
const GAP = '[^\\p{L}\\p{N}\\n]{0,4}'
const IS = '(?:[:=은는は是]|(?:is|as|es|est|ist|als|como|lautet|é|это|là|คือ)(?![\\p{L}\\p{M}]))'
const SMALL = `(?:${IS}|번호|(?:was|the|my|your|no|number|code|nr|nº|n°|número|numéro|номер)(?!\\p{L}))`
const LINK = `\\p{L}{0,3}${GAP}(?:${SMALL}${GAP}){0,3}`
/** Somewhere in the same sentence. */
const NEAR = '[^\\d\\n!?]{0,24}'

/** The first rule that knows a number decides. */
const makeRules = () => [
  // Known by themselves, most by their check digits
  hide(FROM + CARD, isCard),
  hide(`(?<![A-Z\\d])${IBAN}(?![A-Z\\d])`, isIban),
  hide(FROM + KOREAN_FIRM + TO, isKoreanFirm),
  hide(`${FROM}${SPANIARD}(?!\\p{L})`, isSpaniard),
  hide(`${FROM}${KOREAN}(?!\\d)`),
  hide(FROM + AMERICAN_TELEPHONE + TO),
  hide(FROM + SWISS + TO),
  hide(`(?<![A-Z\\d])${KEY}`),
  hide(behind(`(?:${wordsFor('card')}${NEAR}${wordsFor('expiry')}|${PRIVATE})${NEAR}`, `${MONTH}/(?:20)?\\d\\d${TO}`)),

  ...[DATES, JOINED_DATE, TIME, HOURS, YEARS].map((number) => keep(FROM + number + TO)),
  keep(PRICE),
  keep(behind(`${wordsFor('thing')}${LINK}(?:${wordsFor('code')}${LINK})?`, '\\d{3,}(?:-\\d+)*')),

  // Known by the words beside them
  hide(behind(wordsFor('cardCode') + LINK, `(?!${YEAR}${TO})\\d{3,4}${TO}`)),
  hide(behind(wordsFor('code', 'password') + LINK, SHORT_CODE)),
  hide(`${FROM}${SHORT_CODE}(?=${GAP}${IS}${NEAR}${wordsFor('code', 'password')})`),
  hide(beside(['code', 'password'], NEAR, CODE)),
  hide(behind(wordsFor('code', 'password') + GAP + IS + GAP, YEAR + TO)),
  hide(behind(wordsFor('password') + LINK, '(?=[!-~]*[A-Z])(?=[!-~]*\\d)[!-~]{5,}')),
  hide(behind(wordsFor('identity') + LINK, PAPER)),
  hide(behind(wordsFor('account') + LINK, '\\d(?:[ -]?\\d){5,30}')),
  hide(behind(wordsFor('telephone', 'call') + NEAR, '\\d(?:[ ./-]?\\d){6,20}|\\d{2,4}-\\d{4}')),

  keep(`(?<!\\+)${FROM}${AMOUNT}${TO}`),
  keep(FROM + VERSION + TO),
  keep(`(?<![\\d${PRIVATE}][-./]?)(?:0|[1-9]\\d*)[.,]\\d{1,2}${TO}`),

  hide(`(?<![\\d${PRIVATE}])(?:${TELEPHONE}|${LONG})`),
  hide(`(?<![A-Z\\d])${PASSPORT}(?![\\p{L}\\d])`),
  // Still being typed, or all that there is
  hide('\\d(?:[ -]?\\d){4,}[ -]*$|^\\s*\\d(?:[ -]?\\d){3,}\\s*$'),
]

/** Made when they are first needed: that takes long enough to hold up the start. */
let rules: Rule[] | undefined

interface Rule {
  number: RegExp
  becomes: typeof PRIVATE | typeof ORDINARY
  isRight: (number: string) => boolean
}

/** With a wrong check digit it is left to the other rules: one sign of a card's number may be mistyped. */
function hide(number: string, isRight: Rule['isRight'] = () => true): Rule {
  return { number: forSmallLetters(number, 'gu'), becomes: PRIVATE, isRight }
}

function keep(number: string): Rule {
  return { number: forSmallLetters(number, 'gu'), becomes: ORDINARY, isRight: () => true }
}

/** First looks for the number, which is faster. A label may stand right before it in languages without blanks. */
function behind(words: string, number: string): string {
  return `(?<![\\p{Script=Latin}\\p{Script=Cyrillic}\\d])(?=${number})(?<=${words})(?:${number})`
}

function beside(kinds: PrivateKind[], gap: string, number: string): string {
  const words = wordsFor(...kinds)
  return `${behind(words + gap, number)}|${FROM}${number}(?=${gap}${words})`
}

/**
 * The text as others may see it: without what looks like the number of a card, an account, a person or a telephone,
 * or like a code or key that lets people in. A number at the end may still be being typed.
 */
export function hidePrivateNumbers(text: string): string {
  // The one letter that gets longer: each sign has to stay in its place.
  let undecided = plainDigits(text).replaceAll('İ', 'ı').toLowerCase()
  if (!/\d/.test(undecided)) return text
  rules ??= makeRules()
  for (const { number, becomes, isRight } of rules) {
    undecided = undecided.replace(number, (found) => (isRight(found) ? becomes.repeat(found.length) : found))
  }
  let shown = ''
  let end = 0
  for (const { 0: hidden, index } of undecided.matchAll(new RegExp(`${PRIVATE}+`, 'g'))) {
    shown += text.slice(end, index) + HIDDEN
    end = index + hidden.length
  }
  return shown + text.slice(end)
}

export function holdsPrivateNumber(text: string): boolean {
  const finished = `${text} .`
  return hidePrivateNumbers(finished) !== finished
}

/** Whether a private number is being typed. */
export function endsInPrivateNumber(text: string): boolean {
  return /\d$/.test(text) && hidePrivateNumbers(text).endsWith(HIDDEN)
}

/** Within a number that goes on in the next line: "4929 1234\n5678 9012", "010-\n1234-5678", "+44 20\n7946 0958" */
const BREAK =
  /(?<=\d-|(?:[3-6]\d|2[2-7]|[A-Z]{2})\d\d(?: \d{4}){1,4} ?|(?<!\d)(?:\+\d|0\d\d)\d{0,2}(?:[ -]\d{2,4})+ ?)\n(?=\d{2,4}(?:[ -]\d{2,4}){0,2}(?![ -]?\d))/g

/** As Japanese, Chinese and Thai keyboards write them, and as they are typeset, sign for sign. */
function plainDigits(text: string): string {
  return text
    .replace(/[０-９－]/g, (sign) => sign.normalize('NFKC'))
    .replace(/[๐-๙]/g, (digit) => String(digit.charCodeAt(0) - 0xe50))
    .replace(/(?<=\d)[\u2009-\u200b\u202f](?=\d)/g, ' ')
    .replace(/(?<=\d)[\u2010-\u2012_·](?=\d)/g, '-')
    .replace(BREAK, ' ')
    .replace(/(?<=[:：]\s*)\n/g, ' ')
}
