const KANA_APART = 0x60

const inHiragana = (text: string) =>
  text.replace(/[\u30a1-\u30f6]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - KANA_APART))

/** Accents that make no other letter for who types without them: "й" is another one than "и", "が" than "か". */
const ACCENTS = /[\u0300-\u0305\u0307-\u036f]|(?<!и)\u0306/g
const WITH_STROKES: Record<string, string> = { đ: 'd', ħ: 'h', ı: 'i', ł: 'l', ø: 'o', ς: 'σ' }

/** For comparing: alike for all ways to write a text, in either case, with accents or without. */
export function sameLetters(text: string): string {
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

/** Latin, Greek, Cyrillic, kana, and letters in full or half width. */
const WITH_VARIANTS = [
  [0x20, 0x24f],
  [0x370, 0x52f],
  [0x1e00, 0x1fff],
  [0x3000, 0x30ff],
  [0xff01, 0xff9f],
] as const

let variants: Map<string, string> | undefined

/** All letters that `sameLetters` takes for this one, which it has answered. */
export function variantsOf(letter: string): string {
  if (!variants) {
    variants = new Map()
    for (const [first, last] of WITH_VARIANTS) {
      for (let code = first; code <= last; code++) {
        const variant = String.fromCharCode(code)
        const same = sameLetters(variant)
        if (same.length === 1) variants.set(same, (variants.get(same) ?? '') + variant)
      }
    }
  }
  return variants.get(letter) ?? letter
}
