/** How much of what was said a transcript has: numbers count the same in digits and in words. */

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

interface Comparison {
  said: number
  /** Lost, added or another one. */
  wrong: number
  lost: number
  /** What was lost in one go. */
  longestLoss: string
}

/** Words, and for Korean characters. */
export function compareWords(said: string, heard: string): Comparison {
  const isKorean = /\p{Script=Hangul}/u.test(said)
  const [from, to] = [said, heard].map(isKorean ? koreanSounds : wordsOf) as [string[], string[]]
  const costs = [Uint32Array.from({ length: to.length + 1 }, (_, column) => column)]
  for (const [index, word] of from.entries()) {
    const above = costs[index] as Uint32Array
    const row = new Uint32Array(to.length + 1)
    row[0] = index + 1
    for (const [column, other] of to.entries()) {
      row[column + 1] = Math.min(
        (above[column] ?? 0) + (word === other ? 0 : 1),
        (above[column + 1] ?? 0) + 1,
        (row[column] ?? 0) + 1,
      )
    }
    costs.push(row)
  }
  const cost = (row: number, column: number) => costs[row]?.[column] ?? Number.POSITIVE_INFINITY
  let [row, column, lost] = [from.length, to.length, 0]
  const losses: string[][] = [[]]
  while (row > 0 || column > 0) {
    const here = cost(row, column)
    if (row > 0 && column > 0 && here === cost(row - 1, column - 1) + (from[row - 1] === to[column - 1] ? 0 : 1)) {
      if (losses[0]?.length) losses.unshift([])
      row--
      column--
    } else if (row > 0 && here === cost(row - 1, column) + 1) {
      losses[0]?.unshift(from[--row] ?? '')
      lost++
    } else column--
  }
  const longest = losses.toSorted((one, other) => other.length - one.length)[0] ?? []
  return {
    said: from.length,
    wrong: cost(from.length, to.length),
    lost,
    longestLoss: longest.join(isKorean ? '' : ' '),
  }
}

const lettersOf = (text: string) => [
  ...text
    .normalize('NFC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]/gu, ''),
]

/** Of a sentence in any language. */
export function countWrongLetters(said: string, heard: string): { letters: number; wrong: number } {
  const [from, to] = [lettersOf(said), lettersOf(heard)]
  let above = [0, ...to.keys()].map((_, column) => column)
  for (const [row, letter] of from.entries()) {
    const next = [row + 1]
    for (const [column, other] of to.entries()) {
      const replaced = (above[column] ?? 0) + (letter === other ? 0 : 1)
      next.push(Math.min(replaced, (above[column + 1] ?? 0) + 1, (next[column] ?? 0) + 1))
    }
    above = next
  }
  return { letters: from.length, wrong: above.at(-1) ?? 0 }
}

interface Said {
  speaker: string | null
  text: string
}

/** Of the words that were heard rightly, how many have the name of who said them. */
export function shareWithRightSpeaker(said: readonly Said[], heard: readonly Said[]): number {
  const isKorean = said.some(({ text }) => /\p{Script=Hangul}/u.test(text))
  const words = (parts: readonly Said[]) =>
    parts.flatMap(({ speaker, text }) =>
      (isKorean ? koreanSounds(text) : wordsOf(text)).map((word) => ({ word, speaker })),
    )
  const [from, to] = [words(said), words(heard)]
  const common = Array.from({ length: from.length + 1 }, () => new Uint32Array(to.length + 1))
  const at = (row: number, column: number) => common[row]?.[column] ?? 0
  for (let row = from.length - 1; row >= 0; row--) {
    for (let column = to.length - 1; column >= 0; column--) {
      const isSame = from[row]?.word === to[column]?.word
      const best = isSame ? at(row + 1, column + 1) + 1 : Math.max(at(row + 1, column), at(row, column + 1))
      ;(common[row] as Uint32Array)[column] = best
    }
  }
  let [row, column, right] = [0, 0, 0]
  while (row < from.length && column < to.length) {
    if (from[row]?.word === to[column]?.word) {
      if (from[row++]?.speaker === to[column++]?.speaker) right++
    } else if (at(row + 1, column) >= at(row, column + 1)) row++
    else column++
  }
  return right / at(0, 0)
}
