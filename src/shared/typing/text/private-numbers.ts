import { CODE_WORD, PRIVATE_NUMBER_WORD } from '../field-kind.ts'

/** Stands where a private number was. */
const HIDDEN = '…'
const BLANK = '[ \\u00a0\\u202f]'

/** These have many digits as well. */
const ORDINARY = [
  // Dates and years
  '(?:19|20)\\d\\d(?<date>[-./])\\d{1,2}\\k<date>\\d{1,2}',
  '\\d{1,2}(?<day>[-./])\\d{1,2}\\k<day>(?:19|20)?\\d\\d',
  '(?:19|20)\\d\\d(?:[ –-]{1,3}(?:19|20)\\d\\d)*(?! ?\\d)',
  // Amounts
  "[1-9]\\d{0,2}(?:[.,'’]\\d{3})+(?:[.,]\\d{1,2})?",
  `[1-9]\\d?(?:${BLANK}\\d{3})+(?:[.,]\\d{1,2})?`,
  `(?<=[€$£¥₩]${BLANK}?)[1-9]\\d*`,
  `[1-9](?:${BLANK}?\\d){0,14}(?=${BLANK}?(?:[€$£¥₩₫฿₽元円원만억]|(?:won|euros?|dollars?|KRW|EUR|USD|JPY|VND)(?!\\p{L})))`,
  '(?:0|[1-9]\\d{0,5})[.,]\\d+',
  // Addresses of computers
  '\\d{1,3}(?:\\.\\d{1,3}){3}',
].join('|')

const NAMED = [
  // IBAN
  '[A-Z]{2}\\d\\d(?: ?[A-Z\\d]{4}){2,7}(?: ?[A-Z\\d]{1,3})?',
  // Passports and the like: "M12345678", "12345678Z", "AB 12 34 56 C"
  '[A-Z]{1,2}\\d{7,9}[A-Z]?|\\d{7,9}-?[A-Z]|[A-Z]{2} ?\\d\\d ?\\d\\d ?\\d\\d ?[A-D]',
].join('|')

const EACH = new RegExp(
  `(?<![\\p{L}\\d+])(?:(?<ordinary>${ORDINARY})(?!\\d|[-./]\\d)|(?<named>${NAMED})(?![\\p{L}\\d])|[+(]*\\d(?:[ \\u00a0./()–-]{0,2}\\d)+)`,
  'gu',
)
/** How far from a number the word may stand that tells what it is. */
const NEAR = 24

/**
 * The text as others may see it: without what looks like the number of a card, an account, a person or a telephone,
 * or like a code that is good for one time. A number at the end may still be being typed.
 */
export function hidePrivateNumbers(text: string): string {
  return plainDigits(text).replace(EACH, (found: string, ...rest) => {
    const { ordinary, named } = rest.at(-1)
    return ordinary === undefined && (named || isPrivate(found, rest.at(-3), rest.at(-2))) ? HIDDEN : found
  })
}

export function holdsPrivateNumber(text: string): boolean {
  const finished = `${text} .`
  return hidePrivateNumbers(finished) !== plainDigits(finished)
}

/** Whether a private number is being typed. */
export function endsInPrivateNumber(text: string): boolean {
  return /\d$/.test(text) && hidePrivateNumbers(text).endsWith(HIDDEN)
}

function isPrivate(number: string, start: number, text: string): boolean {
  const groups = number.match(/\d+/g) ?? []
  const digits = groups.join('').length
  const end = start + number.length
  if (digits >= 5 && !/[^ -]/.test(text.slice(end))) return true
  if (digits >= 4 && text.trim() === number) return true
  if (/^[+(]*[+0]/.test(number) ? digits >= 8 : digits >= 9 && groups.some(({ length }) => length > 2)) return true
  const around = text.slice(Math.max(0, start - NEAR), end + NEAR)
  return (
    (digits >= 4 && CODE_WORD.test(around) && !number.endsWith('00')) ||
    (digits >= 7 && PRIVATE_NUMBER_WORD.test(around))
  )
}

/** As Japanese and Chinese keyboards write them. */
function plainDigits(text: string): string {
  return text.replace(/[０-９－]/g, (sign) => sign.normalize('NFKC'))
}
