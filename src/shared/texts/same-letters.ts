const KANA_APART = 0x60

const inHiragana = (text: string) =>
  text.replace(/[\u30a1-\u30f6]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - KANA_APART))

/** Accents that make no other letter for who types without them: "й" is another one than "и", "が" than "か". */
const ACCENTS = /[\u0300-\u0305\u0307-\u036f]|(?<!и)\u0306/g
const WITH_STROKES: Record<string, string> = { đ: 'd', ħ: 'h', ı: 'i', ł: 'l', ø: 'o', ς: 'σ' }

/** In which years of records are read much faster. */
const WITHOUT_VARIANTS = /^[\0-\x7f가-힣]*$/

/** For comparing: alike for all ways to write a text, in either case, with accents or without. */
export function sameLetters(text: string): string {
  if (WITHOUT_VARIANTS.test(text)) return text.toLowerCase()
  const plain = text.normalize('NFKD').toLowerCase().replace(ACCENTS, '').normalize('NFC')
  return inHiragana(plain).replace(/[đħıłøς]/g, (letter) => WITH_STROKES[letter] ?? letter)
}

/** Where the text holds the wanted one, whatever its accents: its own place, because "㈜" is compared as "(주)". */
export function indexOfLetters(text: string, wanted: string): number {
  const found = sameLetters(text).indexOf(sameLetters(wanted))
  let [place, compared] = [0, 0]
  for (const letter of text) {
    if (compared >= found) break
    compared += sameLetters(letter).length
    place += letter.length
  }
  return found < 0 ? -1 : place
}
