import { CODE_WORD, IDENTITY, PRIVATE_NUMBER_WORD } from '../field-kind.ts'

/** Stands where a private number was. */
const HIDDEN = '…'
const BLANK = '[ \\u00a0\\u202f]'

/** These have many digits as well. */
const ORDINARY = [
  // Dates and years
  '(?:19|20)\\d\\d(?<date>[-./])\\d{1,2}\\k<date>\\d{1,2}',
  '\\d{1,2}/\\d{1,2}',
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
  // Names of products
  '[A-Z]{1,3}\\d[A-Z\\d]{5,8}',
].join('|')

const NAMED = [
  // IBAN
  '[A-Z]{2}\\d\\d(?: ?[A-Z\\d]{4}){2,7}(?: ?[A-Z\\d]{1,3})?',
  // Passports and the like: "M12345678", "12345678Z", "AB 12 34 56 C"
  '[A-Z]{1,2}\\d{7,9}[A-Z]?|\\d{7,9}-?[A-Z]|[A-Z]{2} ?\\d\\d ?\\d\\d ?\\d\\d ?[A-D]',
].join('|')

/** Letters of words with blanks between them. Elsewhere a number follows its label at once: "验证码482913". */
const SPACED = '\\p{Script=Latin}\\p{Script=Cyrillic}'
const EACH = new RegExp(
  `(?<![${SPACED}\\d+])(?:(?<named>${NAMED})(?![${SPACED}\\d])|(?<ordinary>${ORDINARY})(?!\\d|[-./]\\d)|[+(]*\\d(?:[ \\u00a0./()–-]{0,2}\\d)+)`,
  'gu',
)
/** How far from a number the word may stand that tells what it is. */
const NEAR = 24

/** Right before a number these say that it is somebody's, however ordinary it looks. */
const PRIVATE_LABELLED = new RegExp(
  `(?:${[
    // "DNI 12.345.678", "Ausweis L01X00T47"
    `(?:${IDENTITY})\\p{L}{0,6}\\P{N}{0,5}(?:\\d{1,3}(?:[. ]\\d{3}){2,3}|[A-Z]{1,3}\\d[A-Z\\d]{5,8})`,
    // "CVC 123"
    '(?:cvc2?|cvv2?|security code|prüf(?:nummer|ziffer)|cryptogramme|código de seguran[çz]a|código de seguridad|код безопасности|보안 ?코드|セキュリティ ?コード|安全[码碼]|mã bảo mật)\\P{N}{0,8}\\d{3,4}',
    // "card valid thru 04/27", "4929 1234 5678 9012, gültig bis 04/27"
    '(?:card|karte|tarjeta|carte|cartão|карт\\p{L}|카드|カード|卡|บัตร|thẻ|\\d{4}[ -]?\\d{3,4})\\P{N}{0,5}(?:exp|valid|gültig|válid|vence|caduca|valable|действ|유효|만료|有効|有效|หมดอายุ|hết hạn)\\P{N}{0,12}\\d\\d/(?:20)?\\d\\d',
    // "call me at 555-0123", "電話 12-3456"
    '(?<!\\p{L})(?:call|text|ring|(?:my|our|his|her) number)\\P{N}{0,16}\\d{3}[ -]\\d{4}|(?:電話(?:番号)?|連絡先|연락처)\\P{N}{0,5}(?!20\\d\\d-20)\\d{2,4}-\\d{4}',
  ].join('|')})$`,
  'iu',
)
/** Right before a number these say that it is nobody's: "Order number 48213", "código postal 28013", "에러 코드 1234". */
const PUBLIC_LABEL = new RegExp(
  `(?:${[
    'order|주문|注文|订单|訂單|pedido|commande|bestell|заказ|คำสั่งซื้อ|đơn hàng',
    'error|에러|오류|エラー|错误|錯誤|erreur|fehler|erro|ошибк|ข้อผิดพลาด|lỗi',
    'zip|post|우편|郵便|邮政|郵遞|plz|cep|индекс|ไปรษณีย์|bưu chính|isbn',
  ].join('|')})\\p{L}{0,6}(?: (?:number|no|code|번호|코드))?[ :#.]{0,3}$`,
  'iu',
)
/** "1250 ms", "1234 lines", "1234567건" */
const COUNTED =
  /^(?:[건줄행개명行件人個个名]| ?(?:ms|lines?|líneas|lignes|zeilen|linhas|строк\p{L}?|dòng|บรรทัด|คน)(?!\p{L}))/iu

/**
 * The text as others may see it: without what looks like the number of a card, an account, a person or a telephone,
 * or like a code that is good for one time. A number at the end may still be being typed.
 */
export function hidePrivateNumbers(text: string): string {
  const plain = plainDigits(text)
  let shown = ''
  let end = 0
  for (const { 0: found, index, groups } of plain.matchAll(EACH)) {
    const behind = index + found.length
    const isNamed = groups?.named || PRIVATE_LABELLED.test(plain.slice(Math.max(0, index - 2 * NEAR), behind))
    if (!isNamed && (groups?.ordinary || !isPrivate(found, index, plain))) continue
    shown += text.slice(end, index) + HIDDEN
    end = behind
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

function isPrivate(number: string, start: number, text: string): boolean {
  const groups = number.match(/\d+/g) ?? []
  const digits = groups.join('').length
  const end = start + number.length
  if (digits >= 5 && !/[^ -]/.test(text.slice(end))) return true
  if (digits >= 4 && text.trim() === number) return true
  const before = text.slice(Math.max(0, start - NEAR), start)
  if (/^[1-9]\d{0,6}$/.test(number) && COUNTED.test(text.slice(end))) return false
  if (/^[1-9]/.test(number) && PUBLIC_LABEL.test(before)) return false
  if (/^[+(]*[+0]/.test(number) ? digits >= 8 : digits >= 9 && groups.some(({ length }) => length > 2)) return true
  const around = text.slice(Math.max(0, start - NEAR), end + NEAR)
  return (
    (digits >= 4 && CODE_WORD.test(around) && !number.endsWith('00')) ||
    (digits >= 7 && PRIVATE_NUMBER_WORD.test(around))
  )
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
}
