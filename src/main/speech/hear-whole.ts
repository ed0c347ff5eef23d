import { joinTexts } from '../../shared/typing/text/joined-texts.ts'
import { findCut, findVoiceAfter, spokenSeconds } from '../audio/speech-pauses.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../audio/wav.ts'

interface Heard {
  text: string
  segments: { text: string; start: number; end: number }[]
}

/** Even slow speakers say more in a second, counted in letters of an alphabet. */
const FEWEST_LETTERS = 7
/** Written in syllables or whole words, a text has fewer signs. */
const SYLLABLE_LETTERS = 2.5
const SYLLABLE = /[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu
/** Less can't have lost a sentence. */
const LEAST_SPOKEN_SECONDS = 3
/** What hearing it again must bring at least, so that the same words in other letters don't count. */
const GAIN = 1.25

/**
 * Whisper leaves out a sentence now and then, for no reason that could be found in the sound. Where there are too few
 * words for the time that somebody spoke, it hears both halves by themselves.
 */
export async function hearWhole<Result extends Heard>(
  pcm: Uint8Array,
  hear: (pcm: Uint8Array) => Promise<Result>,
): Promise<Result> {
  const heard = await hearToEnd(pcm, hear)
  const seconds = spokenSeconds(pcm)
  if (!heard.text.trim() || seconds < LEAST_SPOKEN_SECONDS || lettersIn(heard.text) >= FEWEST_LETTERS * seconds) {
    return heard
  }
  const cut = findCut(pcm)
  const again: Result[] = []
  for (const half of [pcm.subarray(0, cut), pcm.subarray(cut)]) {
    const part = await hear(half).catch(() => null)
    if (!part) return heard
    again.push(part)
  }
  const [first, second] = again
  // The same words twice were made up.
  if (!first || !second || first.text === second.text) return heard
  const both = joined(first, second, cut)
  return lettersIn(both.text) < GAIN * lettersIn(heard.text) ? heard : both
}

/** What one person says after another has ended is left out at times: it is heard by itself. */
async function hearToEnd<Result extends Heard>(
  pcm: Uint8Array,
  hear: (pcm: Uint8Array) => Promise<Result>,
): Promise<Result> {
  const heard = await hear(pcm)
  const last = heard.segments.at(-1)
  // Some services tell no times.
  const rest = last && last.end > last.start && findVoiceAfter(pcm, last.end)
  if (!rest) return heard
  const more = await hear(pcm.subarray(rest)).catch(() => null)
  if (!more?.text.trim() || wordsOf(heard.text).endsWith(wordsOf(more.text))) return heard
  return joined(heard, more, rest)
}

const wordsOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')

function joined<Result extends Heard>(first: Result, second: Result, cut: number): Result {
  const later = cut / PCM16_MONO_16K_BYTES_PER_SECOND
  const moved = second.segments.map((segment) => ({
    ...segment,
    start: segment.start + later,
    end: segment.end + later,
  }))
  return { ...first, text: joinTexts([first.text, second.text]), segments: [...first.segments, ...moved] }
}

function lettersIn(text: string): number {
  const syllables = text.match(SYLLABLE)?.length ?? 0
  return (text.match(/[\p{L}\p{N}]/gu)?.length ?? 0) + (SYLLABLE_LETTERS - 1) * syllables
}
