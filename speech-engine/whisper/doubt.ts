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

/** The likelihood of all that was heard, as a logarithm; nothing is as unlikely as can be. */
export const sureness = ({ segments }: Heard) =>
  segments.length === 0
    ? Number.NEGATIVE_INFINITY
    : segments.reduce((sum, { logprob, words }) => sum + (logprob ?? 0) * (words ?? 0), 0)

const countWords = ({ segments }: Heard) => segments.reduce((sum, { words }) => sum + (words ?? 0), 0)

/** On average, of a word that was written in the language that it was said in. */
const LEAST_FITTING = -0.35

/** Whether somebody spoke, but in words that don't fit the sound well, as those of another language. */
export const isForeign = (heard: Heard) =>
  heard.segments.length > 0 &&
  (heard.noSpeech ?? 0) <= MOST_NO_SPEECH_IN_SENTENCES &&
  sureness(heard) < LEAST_FITTING * countWords(heard)

const bytesOf = (segments: HeardSegment[]) => Buffer.from(segments.map(({ text }) => text).join(''))

const repetitionIn = (text: Buffer) => text.length / deflateSync(text).length

/** Whisper also writes down what isn't speech, such as "[BLANK_AUDIO]", "(music)" or "♪", in segments of their own. */
const NOTES = /^(?:\s|\[[^\]]*\]|\([^)]*\)|[♪♫])*$/

/** Of a segment, which may also be a row of the same letters or words. */
export const isSpoken = ({ text }: { text: string }) => !NOTES.test(text) && repetitionIn(Buffer.from(text)) <= LOOP

/** Whether Whisper may have lost words or its way. */
export function isDoubtful({ segments }: Heard): boolean {
  const text = bytesOf(segments)
  return text.length === 0 || repetitionIn(text) > MOST_REPETITIVE || segments.some(isUnsure)
}

const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? []

/** Over a short noise, Whisper may write down the words that it was told to expect. */
export function isReadOut({ segments }: Heard, prompt: string): boolean {
  const words = segments.flatMap(({ text }) => wordsIn(text))
  const expected = wordsIn(prompt)
  return words.length >= 4 && words.every((word) => expected.includes(word))
}

/** Shorter recordings are in one language, and may well be a slow word. */
const LEAST_SECONDS = 4
/** A few knocks have words as quick as a sentence's. */
const LEAST_SENTENCE_SECONDS = 2.5

/** In a second; the quickest speech has 28. A syllable that is written as one counts twice. */
const MOST_LETTERS = 35
const SYLLABLE = /[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu

/** Whether nobody says so much in that time. For an unclear word, Whisper may write a sentence that it has often read. */
export function isTooMuch({ segments }: Heard, pcm: Uint8Array): boolean {
  const spoken = segments.filter(isSpoken)
  const syllables = spoken.reduce((sum, { text }) => sum + (text.match(SYLLABLE)?.length ?? 0), 0)
  return lettersOf(spoken) + syllables > (MOST_LETTERS * pcm.length) / BYTES_PER_SECOND
}

/**
 * Whether a text was made up for a sound that isn't speech, as Whisper does. Where a recording begins within a word it
 * takes whole sentences for no speech, but finds as many words as somebody says in that time.
 */
export function isMadeUp(heard: Heard, pcm: Buffer): boolean {
  const { noSpeech, segments } = heard
  if (isTooMuch(heard, pcm)) return true
  if ((noSpeech ?? 0) <= MOST_NO_SPEECH) return false
  const text = bytesOf(segments)
  // A single word may well be unclear.
  if (repetitionIn(text) > MOST_REPETITIVE || sureness(heard) < LEAST_LOGPROB * countWords(heard)) return true
  const seconds = pcm.length / BYTES_PER_SECOND
  const isSentence = seconds >= LEAST_SENTENCE_SECONDS && !isSlow(segments, seconds) && prominence(pcm) >= MURMUR
  return text.length < FEW_BYTES && !isSentence
}

/** Whisper doesn't tell it of long recordings: then most of them must be notes. */
const isSpeechUnlikely = ({ noSpeech, segments }: Heard) =>
  noSpeech == null ? segments.filter(isSpoken).length < segments.length / 2 : noSpeech > MOST_NO_SPEECH_IN_SENTENCES

/** Whether only other people were heard, who talk in the background. */
export const isMurmur = (heard: Heard, pcm: Buffer) =>
  isSpeechUnlikely(heard) && pcm.length / BYTES_PER_SECOND >= LEAST_SECONDS && prominence(pcm) < MURMUR

/** Letters in a second, of the slowest who speak without a break; syllables stand for several. */
const LEAST_LETTERS = 6.5
const LEAST_SYLLABLES = 3.3

export const lettersOf = (segments: { text: string }[]) =>
  segments.reduce((sum, { text }) => sum + (text.match(/[\p{L}\p{N}]/gu)?.length ?? 0), 0)

/** Whether more was said than was written down. */
export const hasFewWords = ({ segments }: Heard, seconds: number) =>
  seconds >= LEAST_SECONDS && isSlow(segments, seconds)

function isSlow(segments: HeardSegment[], seconds: number): boolean {
  const hasSyllables = segments.some(({ text }) => /[\p{Script=Hangul}\p{Script=Han}\p{Script=Hiragana}]/u.test(text))
  return lettersOf(segments) / seconds < (hasSyllables ? LEAST_SYLLABLES : LEAST_LETTERS)
}
