/** Written without blanks between words, or, as Korean, with endings that change from one sentence to the next. */
const UNSPACED = '\\p{Script=Hangul}|\\p{Script=Han}|\\p{Script=Hiragana}|\\p{Script=Katakana}|\\p{Script=Thai}'
const WORDS = new RegExp(`(?:${UNSPACED})+|(?:(?!${UNSPACED})[\\p{L}\\p{M}\\p{N}])+`, 'gu')
const IS_UNSPACED = new RegExp(`^(?:${UNSPACED})`, 'u')

/** What a text is found by: its words, or pairs of letters where words have no clear ends. */
export function searchWords(text: string): string[] {
  return (text.normalize('NFC').toLowerCase().match(WORDS) ?? []).flatMap((word) => {
    const letters = IS_UNSPACED.test(word) ? [...word] : []
    if (letters.length <= 2) return [word]
    return letters.slice(1).map((letter, index) => `${letters[index]}${letter}`)
  })
}
