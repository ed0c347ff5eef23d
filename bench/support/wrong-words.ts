const ONES = [
  ...['zero', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten', 'eleven', 'twelve'],
  ...['thirteen', 'fourteen', 'fifteen', 'sixteen', 'seventeen', 'eighteen', 'nineteen'],
]
const TENS = ['', '', 'twenty', 'thirty', 'forty', 'fifty', 'sixty', 'seventy', 'eighty', 'ninety']
const ORDINALS: Record<string, string> = {
  ...{ one: 'first', two: 'second', three: 'third', five: 'fifth', eight: 'eighth', nine: 'ninth', twelve: 'twelfth' },
}

function english(number: number): string {
  if (number < 20) return ONES[number] ?? ''
  if (number < 100) return `${TENS[Math.floor(number / 10)]} ${number % 10 ? ONES[number % 10] : ''}`
  if (number > 1000 && number < 2000 && number % 100 === 0) return `${english(number / 100)} hundred`
  if (number < 1000) return `${ONES[Math.floor(number / 100)]} hundred ${number % 100 ? english(number % 100) : ''}`
  return `${english(Math.floor(number / 1000))} thousand ${number % 1000 ? english(number % 1000) : ''}`
}

function ordinal(number: number): string {
  const words = english(number).trim().split(' ')
  const last = words.pop() ?? ''
  return [...words, ORDINALS[last] ?? `${last.replace(/y$/, 'ie')}th`].join(' ')
}

const SPELLED: [pattern: RegExp, words: string][] = [
  [/(\d),(?=\d{3})/g, '$1'],
  [/[€£$](\d+)/g, '$1 euros'],
  [/%/g, ' percent'],
  [/\b(\d+):30\b/g, 'half past $1'],
  [/\b(ok)\b/g, 'okay'],
  [/\ball right\b/g, 'alright'],
  [/\be-mail/g, 'email'],
]

function wordsOf(text: string): string[] {
  let spelled = text.toLowerCase().replace(/[’‘]/g, "'")
  for (const [pattern, words] of SPELLED) spelled = spelled.replace(pattern, words)
  return spelled
    .replace(/(\d+)(st|nd|rd|th)\b/g, (_, digits) => ordinal(Number(digits)))
    .replace(/\d+/g, (digits) => ` ${english(Number(digits))} `)
    .split(/[^\p{L}\p{M}']+/u)
    .filter(Boolean)
}

const SINO = ['', '일', '이', '삼', '사', '오', '육', '칠', '팔', '구']
const NATIVE = ['', '한', '두', '세', '네', '다섯', '여섯', '일곱', '여덟', '아홉']
const NATIVE_TENS = ['', '열', '스무', '서른', '마흔', '쉰']

function korean(number: number): string {
  if (number >= 10_000) return `${korean(Math.floor(number / 10_000))}만${korean(number % 10_000)}`
  return ['천', '백', '십', '']
    .map((unit, index) => {
      const digit = Math.floor(number / 10 ** (3 - index)) % 10
      return digit === 0 ? '' : digit === 1 && unit ? unit : SINO[digit] + unit
    })
    .join('')
}

const counted = (number: number) => (NATIVE_TENS[Math.floor(number / 10)] ?? '') + (NATIVE[number % 10] ?? '')

/** Blanks are a matter of taste in Korean. */
function koreanSounds(text: string): string[] {
  const spelled = text
    .replace(/(\d),(?=\d{3})/g, '$1')
    .replace(/%/g, '퍼센트')
    .replace(/\b6월/g, '유월')
    .replace(/\b10월/g, '시월')
    .replace(/(\d+)(?=\s*(시|건|명|개|살|달|잔|마리))/g, (digits) =>
      Number(digits) < 60 ? counted(Number(digits)) : digits,
    )
    .replace(/\d+/g, (digits) => korean(Number(digits)))
  return [...spelled.toLowerCase()].filter((character) => /[\p{L}\p{M}]/u.test(character))
}

/**
 * How many words were lost, added or heard as others; for Korean, syllables. Numbers count the same in digits and in
 * words.
 */
export function countWrongWords(said: string, heard: string): { wrong: number; all: number } {
  const split = /\p{Script=Hangul}/u.test(said) ? koreanSounds : wordsOf
  const [from, to] = [split(said), split(heard)]
  let above = [0, ...to.keys()].map((_, column) => column)
  for (const [row, word] of from.entries()) {
    const next = [row + 1]
    for (const [column, other] of to.entries()) {
      const replaced = (above[column] ?? 0) + (word === other ? 0 : 1)
      next.push(Math.min(replaced, (above[column + 1] ?? 0) + 1, (next[column] ?? 0) + 1))
    }
    above = next
  }
  return { wrong: above.at(-1) ?? 0, all: from.length }
}
