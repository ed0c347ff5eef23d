import { decomposeHangul, HANGUL_ANY, LATIN_LETTER } from './jamo.ts'

/** Letters and digits of any script with the two apostrophes, so that "don't" is one word. */
const WORD_PATTERN = /[\p{L}\p{N}'\u2019]+/gu

export interface WordToken {
  text: string
  /** In UTF-16 code units; the end is exclusive. */
  start: number
  end: number
}

interface ScriptCounts {
  hangul: number
  latin: number
}

export function tokenizeWords(text: string): WordToken[] {
  return Array.from(text.matchAll(WORD_PATTERN), ({ 0: word, index }) => ({
    text: word,
    start: index,
    end: index + word.length,
  }))
}

export function scriptCounts(text: string): ScriptCounts {
  const counts = { hangul: 0, latin: 0 }
  for (const character of text) {
    if (HANGUL_ANY.test(character)) counts.hangul += 1
    else if (LATIN_LETTER.test(character)) counts.latin += 1
  }
  return counts
}

/** Insertions, deletions, replacements and swaps of neighbours; a swapped pair is not edited again. */
export function editDistance<Element>(a: ArrayLike<Element>, b: ArrayLike<Element>): number {
  let beforePrevious: number[] = []
  let previous = Array.from({ length: b.length + 1 }, (_, column) => column)
  for (let row = 1; row <= a.length; row += 1) {
    const current = [row]
    for (let column = 1; column <= b.length; column += 1) {
      const same = a[row - 1] === b[column - 1]
      let least = Math.min(
        at(previous, column) + 1,
        at(current, column - 1) + 1,
        at(previous, column - 1) + (same ? 0 : 1),
      )
      const swapped = row > 1 && column > 1 && a[row - 1] === b[column - 2] && a[row - 2] === b[column - 1]
      if (swapped) least = Math.min(least, at(beforePrevious, column - 2) + 1)
      current.push(least)
    }
    beforePrevious = previous
    previous = current
  }
  return at(previous, b.length)
}

/** Counts wrong jamo in Hangul and wrong characters elsewhere, whatever their case. */
export function spellingDistance(a: string, b: string): number {
  return editDistance(decomposeHangul(a), decomposeHangul(b))
}

function at(row: readonly number[], column: number): number {
  return row[column] ?? 0
}
