import { composeSyllable, isVowelJamo, splitSyllable } from './jamo.ts'

/** The standard Korean two-set layout. Shift matters only where a capital stands here. */
export const KEY_TO_JAMO: ReadonlyMap<string, string> = pairs(
  'rㄱ Rㄲ sㄴ eㄷ Eㄸ fㄹ aㅁ qㅂ Qㅃ tㅅ Tㅆ dㅇ wㅈ Wㅉ cㅊ zㅋ xㅌ vㅍ gㅎ ' +
    'kㅏ oㅐ Oㅒ iㅑ jㅓ pㅔ Pㅖ uㅕ hㅗ yㅛ nㅜ bㅠ mㅡ lㅣ',
)

/** Two vowels that make a compound one. */
const VOWEL_COMBINE: ReadonlyMap<string, string> = pairs('ㅗㅏㅘ ㅗㅐㅙ ㅗㅣㅚ ㅜㅓㅝ ㅜㅔㅞ ㅜㅣㅟ ㅡㅣㅢ')

/** Two consonants that make a compound final. */
const FINAL_COMBINE: ReadonlyMap<string, string> = pairs(
  'ㄱㅅㄳ ㄴㅈㄵ ㄴㅎㄶ ㄹㄱㄺ ㄹㅁㄻ ㄹㅂㄼ ㄹㅅㄽ ㄹㅌㄾ ㄹㅍㄿ ㄹㅎㅀ ㅂㅅㅄ',
)

/** Consonants that never end a syllable. */
const NOT_FINAL: ReadonlySet<string> = new Set('ㄸㅃㅉ')

const singleKeys = new Map([...KEY_TO_JAMO].map(([key, jamo]) => [jamo, key]))

export const JAMO_TO_KEYS: ReadonlyMap<string, string> = new Map([
  ...singleKeys,
  ...[...VOWEL_COMBINE, ...FINAL_COMBINE].map(([parts, compound]): [string, string] => [
    compound,
    [...parts].map((jamo) => singleKeys.get(jamo)).join(''),
  ]),
])

interface HangulConversion {
  text: string
  /** Every character was a key, and all keys made whole syllables. */
  complete: boolean
}

/** What the same keys would have written in Korean mode. */
export function latinToHangul(text: string): HangulConversion {
  let output = ''
  let complete = true
  let initial = ''
  let vowel = ''
  let finals: string[] = []

  const flush = () => {
    const joined = finals.join('')
    if (initial && vowel) output += composeSyllable(initial, vowel, FINAL_COMBINE.get(joined) ?? joined)
    else if (initial || vowel) {
      output += initial || vowel
      complete = false
    }
    initial = ''
    vowel = ''
    finals = []
  }

  const takeVowel = (jamo: string) => {
    const compound = vowel && finals.length === 0 ? VOWEL_COMBINE.get(vowel + jamo) : undefined
    if (finals.length > 0) {
      // The last consonant turns out to begin the next syllable.
      const next = finals.pop() ?? ''
      flush()
      initial = next
      vowel = jamo
    } else if (initial && !vowel) vowel = jamo
    else if (compound) vowel = compound
    else {
      flush()
      vowel = jamo
    }
  }

  const takeConsonant = (jamo: string) => {
    const canEnd =
      finals.length === 0 ? !NOT_FINAL.has(jamo) : finals.length === 1 && FINAL_COMBINE.has(finals[0] + jamo)
    if (initial && vowel && canEnd) finals.push(jamo)
    else {
      flush()
      initial = jamo
    }
  }

  for (const character of text) {
    const jamo = KEY_TO_JAMO.get(character) ?? KEY_TO_JAMO.get(character.toLowerCase())
    if (jamo === undefined) {
      flush()
      output += character
      complete = false
    } else if (isVowelJamo(jamo)) takeVowel(jamo)
    else takeConsonant(jamo)
  }
  flush()
  return { text: output, complete }
}

/** The keys that write this Hangul; everything else stays as it is. */
export function hangulToLatin(text: string): string {
  return [...text]
    .flatMap((character) => splitSyllable(character) ?? character)
    .map((jamo) => JAMO_TO_KEYS.get(jamo) ?? jamo)
    .join('')
}

/**
 * The text without what these last key strokes wrote; null when they wrote half of a character. Some input methods, and
 * programs that are behind, show less than was typed: then it is all new.
 */
export function withoutLastKeys(text: string, keys: number): string | null {
  let end = text.length
  let left = keys
  while (left > 0 && end > 0) {
    end -= 1
    left -= hangulToLatin(text.charAt(end)).length
  }
  return left < 0 ? null : text.slice(0, end)
}

/** Words whose last character is what the ones before it stand for. */
function pairs(table: string): Map<string, string> {
  return new Map(table.split(' ').map((entry) => [entry.slice(0, -1), entry.slice(-1)]))
}
