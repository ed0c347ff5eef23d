/** Capitals that type another jamo than their small letter: ㅃ ㅉ ㄸ ㄲ ㅆ ㅒ ㅖ. */
const KOREAN_SHIFT_KEYS = /^[QWERTOP]$/
const DOUBLE_CONSONANT_SHIFT_KEYS = /^[QWERT]$/
/** Those double consonants that also end syllables. */
const FINAL_CAPABLE_SHIFT_KEYS = /^[RT]$/
const SHIFT_VOWEL_KEYS = /^[OP]$/
const VOWEL_KEYS = /^[koijpuhynbml]$/i
const CONSONANT_KEYS = /^[rsefaqtdwczxvg]$/i

/** Whether a capital is there only because Shift was let go late, after a key that needs it. */
function lingersAfterKoreanShift(previous: string, beforePrevious: string, current: string): boolean {
  if (!/^[A-Z]$/.test(current) || KOREAN_SHIFT_KEYS.test(current)) return false
  const isVowel = VOWEL_KEYS.test(current)
  const isConsonant = CONSONANT_KEYS.test(current)
  return (
    (DOUBLE_CONSONANT_SHIFT_KEYS.test(previous) && isVowel) ||
    (FINAL_CAPABLE_SHIFT_KEYS.test(previous) && VOWEL_KEYS.test(beforePrevious) && isConsonant) ||
    (SHIFT_VOWEL_KEYS.test(previous) && beforePrevious !== '' && isConsonant) ||
    (DOUBLE_CONSONANT_SHIFT_KEYS.test(beforePrevious) &&
      /^[A-Z]$/.test(previous) &&
      !KOREAN_SHIFT_KEYS.test(previous) &&
      VOWEL_KEYS.test(previous))
  )
}

/** The keys as they were meant; null when a capital has no such excuse. */
export function normalizeLingeringShift(word: string): string | null {
  if (!/[a-z]/.test(word)) return null
  const characters = [...word]
  let keys = ''
  for (const [index, character] of characters.entries()) {
    const previous = characters[index - 1] ?? ''
    if (!/^[A-Z]$/.test(character)) keys += character
    else if (KOREAN_SHIFT_KEYS.test(character)) {
      if (SHIFT_VOWEL_KEYS.test(character) && /^[A-Z]$/.test(previous)) return null
      keys += character
    } else if (lingersAfterKoreanShift(previous, characters[index - 2] ?? '', character)) {
      keys += character.toLowerCase()
    } else return null
  }
  return keys
}
