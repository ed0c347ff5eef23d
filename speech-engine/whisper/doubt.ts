import { deflateSync } from 'node:zlib'
import type { Heard, HeardSegment } from './whisper-process.ts'

/** Whisper's own limits for a text that it isn't to be trusted with. */
const LEAST_LOGPROB = -1
const MOST_REPETITIVE = 2.4
/** Short answers have 0.35 at most; knocks, keys and other people's talk mostly have 0.42 or more. */
const MOST_NO_SPEECH = 0.4
/** Whole sentences have 0.1 at most, even those of a faint voice. */
const MOST_NO_SPEECH_IN_SENTENCES = 0.15

const isUnsure = ({ logprob }: HeardSegment) => (logprob ?? 0) < LEAST_LOGPROB

/** Whether Whisper may have lost words or its way. */
export function isDoubtful({ segments }: Heard): boolean {
  const text = Buffer.from(segments.map((segment) => segment.text).join(''))
  return text.length === 0 || text.length / deflateSync(text).length > MOST_REPETITIVE || segments.some(isUnsure)
}

/** Shorter recordings are in one language, and may well be a slow word. */
const LEAST_SECONDS = 4

/** Whether a text was made up for a sound that isn't speech, as Whisper does. How long it is counts without silence. */
export const isMadeUp = ({ noSpeech }: Heard, seconds = 0) =>
  (noSpeech ?? 0) > (seconds < LEAST_SECONDS ? MOST_NO_SPEECH : MOST_NO_SPEECH_IN_SENTENCES)

/** Letters in a second, of the slowest who speak without a break; syllables stand for several. */
const LEAST_LETTERS = 6.5
const LEAST_SYLLABLES = 3.3

export const lettersOf = (segments: { text: string }[]) =>
  segments.reduce((sum, { text }) => sum + (text.match(/[\p{L}\p{N}]/gu)?.length ?? 0), 0)

/** Whether more was said than was written down. */
export function hasFewWords({ segments }: Heard, seconds: number): boolean {
  if (seconds < LEAST_SECONDS) return false
  const hasSyllables = segments.some(({ text }) => /[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}]/u.test(text))
  return lettersOf(segments) / seconds < (hasSyllables ? LEAST_SYLLABLES : LEAST_LETTERS)
}
