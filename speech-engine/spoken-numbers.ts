import type { Segment } from './recogniser.ts'

/**
 * Speech for tests in which each word is a number that can't be misheard: whoever counts them knows which words
 * were lost, and which came twice. A word is heard if its middle is there.
 */

const SAMPLES_PER_SECOND = 16_000
const WORD_SAMPLES = 0.4 * SAMPLES_PER_SECOND
const BETWEEN_WORDS_SAMPLES = 0.1 * SAMPLES_PER_SECOND
const MIDDLE = [30_000, -30_000, 30_000] as const
/** In seconds. */
const PAUSE = 0.5

export interface Utterance {
  words: number
  pauseSeconds: number
}

export function speakNumbers(utterances: Iterable<Utterance>): Buffer {
  const parts: Int16Array[] = []
  let next = 1
  for (const { words, pauseSeconds } of utterances) {
    for (let word = 0; word < words; word++) parts.push(speak(next++), new Int16Array(BETWEEN_WORDS_SAMPLES))
    parts.push(new Int16Array(pauseSeconds * SAMPLES_PER_SECOND))
  }
  return Buffer.concat(parts.map(({ buffer }) => Buffer.from(buffer as ArrayBuffer)))
}

export function hearNumbers(pcm: Uint8Array): Segment[] {
  const samples = new Int16Array(pcm.buffer.slice(pcm.byteOffset, pcm.byteOffset + 2 * Math.floor(pcm.length / 2)))
  const segments: Segment[] = []
  for (let at = samples.indexOf(MIDDLE[0]); at !== -1; at = samples.indexOf(MIDDLE[0], at + 3)) {
    const number = samples[at + 3]
    if (samples[at + 1] !== MIDDLE[1] || samples[at + 2] !== MIDDLE[2] || number === undefined) continue
    const time = (offset: number) => Math.min(Math.max(0, at + offset), samples.length) / SAMPLES_PER_SECOND
    const [start, end] = [time(-WORD_SAMPLES / 2), time(WORD_SAMPLES / 2)]
    const last = segments.at(-1)
    if (last && start - last.end < PAUSE) Object.assign(last, { text: `${last.text} ${nameOf(number)}`, end })
    else segments.push({ text: nameOf(number), start, end, avg_logprob: 0 })
  }
  return segments
}

/** The numbers in a text, as they were written down; lines begin with a capital. */
export function readNumbers(text: string): number[] {
  return [...text.matchAll(/n(\d+)-(\d+)/gi)].map(([, hundreds, rest]) => Number(hundreds) * 100 + Number(rest))
}

/** Never the same sign three times in a row, which would pass for a recogniser that repeats itself. */
const nameOf = (number: number) => `n${Math.floor(number / 100)}-${number % 100}`

function speak(number: number): Int16Array {
  const samples = Int16Array.from({ length: WORD_SAMPLES }, (_, index) => 3000 * Math.sin(index / 10))
  samples.set([...MIDDLE, number], WORD_SAMPLES / 2)
  return samples
}
