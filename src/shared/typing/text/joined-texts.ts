/** Scripts that part no words by blanks, for a character class. Korean isn't among them. */
export const UNSPACED_SCRIPTS =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}'

/** Thai and its neighbours part their sentences by one; Japanese and Chinese have none, nor after their marks. */
export const NEEDS_NO_BLANK = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uff65]$/u

/** Makes one text of pieces that were said one after another. */
export function joinTexts(pieces: readonly string[]): string {
  return pieces
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece) => (NEEDS_NO_BLANK.test(piece) ? piece : `${piece} `))
    .join('')
    .trimEnd()
}
