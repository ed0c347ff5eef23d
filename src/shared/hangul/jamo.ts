/** Initials, vowels and finals in the order in which Unicode composes syllables; the first final is none. */
const CHO: readonly string[] = [...'ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ']
const JUNG: readonly string[] = [...'ㅏㅐㅑㅒㅓㅔㅕㅖㅗㅘㅙㅚㅛㅜㅝㅞㅟㅠㅡㅢㅣ']
const JONG: readonly string[] = ['', ...'ㄱㄲㄳㄴㄵㄶㄷㄹㄺㄻㄼㄽㄾㄿㅀㅁㅂㅄㅅㅆㅇㅈㅊㅋㅌㅍㅎ']

export const HANGUL_SYLLABLE = /[\uac00-\ud7a3]/
/** A syllable or a loose jamo. */
export const HANGUL_ANY = /[\uac00-\ud7a3\u3131-\u318e]/
/** A letter that no syllable has taken in. */
export const LOOSE_JAMO = /[\u3131-\u318e]/
export const LATIN_LETTER = /[A-Za-z]/

const FIRST_SYLLABLE = 0xac00
const vowels: ReadonlySet<string> = new Set(JUNG)

export function isVowelJamo(jamo: string): boolean {
  return vowels.has(jamo)
}

/** One syllable, or the three strings joined when they don't make one. */
export function composeSyllable(initial: string, vowel: string, final: string): string {
  const [cho, jung, jong] = [CHO.indexOf(initial), JUNG.indexOf(vowel), JONG.indexOf(final)]
  if (cho < 0 || jung < 0 || jong < 0) return initial + vowel + final
  return String.fromCharCode(FIRST_SYLLABLE + (cho * JUNG.length + jung) * JONG.length + jong)
}

/** The initial, the vowel and the final ("" for none) of a syllable; null for any other character. */
export function splitSyllable(character: string): [initial: string, vowel: string, final: string] | null {
  if (!HANGUL_SYLLABLE.test(character)) return null
  const index = character.charCodeAt(0) - FIRST_SYLLABLE
  const perInitial = JUNG.length * JONG.length
  return [
    CHO[Math.floor(index / perInitial)] ?? '',
    JUNG[Math.floor((index % perInitial) / JONG.length)] ?? '',
    JONG[index % JONG.length] ?? '',
  ]
}

/** Compound vowels and finals stay one element; what isn't a syllable gives itself in lower case. */
export function decomposeHangul(text: string): string[] {
  return [...text].flatMap((character) => splitSyllable(character)?.filter(Boolean) ?? character.toLowerCase())
}

export function isAllValidSyllables(text: string, isValid: (character: string) => boolean): boolean {
  return text !== '' && [...text].every(isValid)
}
