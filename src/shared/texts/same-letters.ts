const KANA_APART = 0x60

const inHiragana = (text: string) => shifted(text, /[\u30a1-\u30f6]/g, -KANA_APART)
const inKatakana = (text: string) => shifted(text, /[\u3041-\u3096]/g, KANA_APART)
const shifted = (text: string, letters: RegExp, distance: number) =>
  text.replace(letters, (letter) => String.fromCharCode(letter.charCodeAt(0) + distance))

/** Vietnamese writes "hòa" and "hoà", "thúy" and "thuý" for the same; "quý" has but one way. */
const toneOnFirst = (text: string) => text.normalize('NFD').replace(OPEN_ENDS, '$1$3$2').normalize('NFC')
const toneOnLast = (text: string) => text.normalize('NFD').replace(TONE_ON_FIRST, '$1$3$2').normalize('NFC')
const [OPEN_ENDS, TONE_ON_FIRST] = [
  /(o(?=[ae])|(?<!q)u(?=y))([aey])([\u0300\u0301\u0303\u0309\u0323])(?![\p{L}\p{M}])/giu,
  /(o(?=\p{M}[ae])|(?<!q)u(?=\p{M}y))([\u0300\u0301\u0303\u0309\u0323])([aey])(?![\p{L}\p{M}])/giu,
]

/** The database takes only ASCII letters for the same in both cases: "đi học" may begin a sentence, "hương" be a name. */
function inEachCase(text: string): string[] {
  const plain = small(text)
  return [plain, plain.replace(/\p{L}/u, large), plain.replace(/(?<!\p{L})\p{L}/gu, large), large(text)]
}
const small = (text: string) => text.toLowerCase()
const large = (text: string) => text.toUpperCase()

/**
 * The same word in other signs. A Mac's file names write Korean syllables and letters with accents as several, and
 * Japanese input methods leave letters and digits in full width, and words in either kana.
 */
export function waysToWrite(text: string): string[] {
  const narrow = text.normalize('NFKC')
  const ways = [text, text.normalize('NFC'), text.normalize('NFD'), narrow, inHiragana(narrow), inKatakana(narrow)]
  const inCases = [text.normalize('NFC'), toneOnFirst(text), toneOnLast(text)].flatMap(inEachCase)
  return [...new Map([...ways, ...inCases].map((way) => [way.replace(/[A-Z]+/g, small), way])).values()]
}

/** For comparing: alike for all ways to write a text, and in either case. */
export function sameLetters(text: string): string {
  return toneOnFirst(inHiragana(text.normalize('NFKC'))).toLocaleLowerCase()
}
