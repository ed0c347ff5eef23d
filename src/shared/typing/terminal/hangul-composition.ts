import { HANGUL_ANY, LATIN_LETTER } from '../../hangul/jamo.ts'
import { latinToHangul } from '../../hangul/two-set-keyboard.ts'

export function composeHangul2Set(keys: string): string {
  return latinToHangul(keys).text
}

/** Shift matters on seven keys of the Korean layout only. */
export function koreanKeyOf(letter: string): string {
  return 'QWERTPO'.includes(letter) ? letter : letter.toLowerCase()
}

/** The syllables that no further key can change, and the keys of the one still open. */
export function splitFinishedSyllables(keys: string): { finished: string; open: string } {
  const text = composeHangul2Set(keys)
  const [head, tail] = [text.slice(0, -1), text.slice(-1)]
  for (let split = 1; head && split < keys.length; split += 1) {
    const open = keys.slice(split)
    if (composeHangul2Set(keys.slice(0, split)) === head && composeHangul2Set(open) === tail) {
      return { finished: head, open }
    }
  }
  return { finished: '', open: keys }
}

/** Latin letters that turn out to have been Hangul keys; null when the text can't be that. */
export function latinTypedAsHangul(text: string): string | null {
  if (!LATIN_LETTER.test(text) || HANGUL_ANY.test(text)) return null
  return text.replace(/[A-Za-z]+/g, (run) => composeHangul2Set([...run].map(koreanKeyOf).join('')))
}
