/** Written without blanks between words, or, as Korean, with endings that change from one sentence to the next. */
const UNSPACED = '\\p{Script=Hangul}|\\p{Script=Han}|\\p{Script=Hiragana}|\\p{Script=Katakana}|\\p{Script=Thai}'
const WORDS = new RegExp(`(?:${UNSPACED})+|(?:(?!${UNSPACED})[\\p{L}\\p{M}\\p{N}])+`, 'gu')
const IS_UNSPACED = new RegExp(`^(?:${UNSPACED})`, 'u')
const IS_KOREAN = /^\p{Script=Hangul}/u

/** What a text is found by: its words, or pairs of letters where words have no clear ends. */
export function searchWords(text: string): string[] {
  return (text.normalize('NFC').toLowerCase().match(WORDS) ?? []).flatMap((word) => {
    const letters = IS_UNSPACED.test(word) ? [...word] : []
    if (letters.length <= 2) return [word]
    return letters.slice(1).map((letter, index) => `${letters[index]}${letter}`)
  })
}

/**
 * The words by which a question is known to be about something: of a Korean one its beginning, because the rest may
 * be an ending that any word has.
 */
export function tellingWords(question: string): string[] {
  const words = question.normalize('NFC').toLowerCase().match(WORDS) ?? []
  return [...new Set(words.flatMap((word) => (IS_KOREAN.test(word) ? word.slice(0, 2) : searchWords(word))))]
}

/** Whether a text is in a language without blanks, or in Korean. A name or a quotation doesn't make it one. */
export function isUnspaced(text: string): boolean {
  const letters = text.normalize('NFC').match(/\p{L}/gu) ?? []
  return letters.filter((letter) => IS_UNSPACED.test(letter)).length > letters.length / 10
}
