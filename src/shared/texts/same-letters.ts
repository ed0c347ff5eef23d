const KANA_APART = 0x60

const inHiragana = (text: string) => shifted(text, /[\u30a1-\u30f6]/g, -KANA_APART)
const inKatakana = (text: string) => shifted(text, /[\u3041-\u3096]/g, KANA_APART)
const shifted = (text: string, letters: RegExp, distance: number) =>
  text.replace(letters, (letter) => String.fromCharCode(letter.charCodeAt(0) + distance))

/**
 * The same word in other signs. A Mac's file names write Korean syllables and letters with accents as several, and
 * Japanese input methods leave letters and digits in full width, and words in either kana.
 */
export function waysToWrite(text: string): string[] {
  const narrow = text.normalize('NFKC')
  return [
    ...new Set([text, text.normalize('NFC'), text.normalize('NFD'), narrow, inHiragana(narrow), inKatakana(narrow)]),
  ]
}

/** For comparing: alike for all ways to write a text, and in either case. */
export function sameLetters(text: string): string {
  return inHiragana(text.normalize('NFKC')).toLocaleLowerCase()
}
