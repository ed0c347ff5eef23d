import { deflateSync } from 'node:zlib'
import { BYTES_PER_SECOND, prominence } from '../loudness.ts'
import type { Heard, HeardSegment } from './whisper-process.ts'

/** Whisper's own limits for a text that it isn't to be trusted with. */
const LEAST_LOGPROB = -1
const MOST_REPETITIVE = 2.4
/** Nobody says the same words so often: over a full room, Whisper falls into a loop. */
const LOOP = 4
/** Short answers have 0.35 at most, knocks and keys 0.42 or more; but so do some talks of several people. */
const MOST_NO_SPEECH = 0.4
/** What Whisper makes up for a noise is shorter. */
const FEW_BYTES = 100
/** Whole sentences of one person have 0.1 at most, even those of a faint voice. */
const MOST_NO_SPEECH_IN_SENTENCES = 0.15
/** In decibels: the many voices of a full room stand out less, and whoever speaks near the microphone by 21 or more. */
const MURMUR = 20

const isUnsure = ({ logprob }: HeardSegment) => (logprob ?? 0) < LEAST_LOGPROB

const bytesOf = (segments: HeardSegment[]) => Buffer.from(segments.map(({ text }) => text).join(''))

const repetitionIn = (text: Buffer) => text.length / deflateSync(text).length

/** Of a segment: a row of the same letters or words. */
export const isLoop = ({ text }: { text: string }) => repetitionIn(Buffer.from(text)) > LOOP

/** Whether Whisper may have lost words or its way. */
export function isDoubtful({ segments }: Heard): boolean {
  const text = bytesOf(segments)
  return text.length === 0 || repetitionIn(text) > MOST_REPETITIVE || segments.some(isUnsure)
}

/** Shorter recordings are in one language, and may well be a slow word. */
const LEAST_SECONDS = 4

/** Whether a text was made up for a sound that isn't speech, as Whisper does. */
export const isMadeUp = (heard: Heard) =>
  (heard.noSpeech ?? 0) > MOST_NO_SPEECH && (bytesOf(heard.segments).length < FEW_BYTES || isDoubtful(heard))

/** Whether only other people were heard, who talk in the background. */
export const isMurmur = ({ noSpeech }: Heard, pcm: Buffer) =>
  (noSpeech ?? 0) > MOST_NO_SPEECH_IN_SENTENCES &&
  pcm.length / BYTES_PER_SECOND >= LEAST_SECONDS &&
  prominence(pcm) < MURMUR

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
