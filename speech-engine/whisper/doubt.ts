import { deflateSync } from 'node:zlib'
import type { Heard, HeardSegment } from './whisper-process.ts'

/** Whisper's own limits for a text that it isn't to be trusted with. */
const LEAST_LOGPROB = -1
const MOST_NO_SPEECH = 0.6
const MOST_REPETITIVE = 2.4

/** In decibels: what hardly stands out from the noise around it. */
const FAINT = 8

const isUnsure = ({ logprob }: HeardSegment) => (logprob ?? 0) < LEAST_LOGPROB

/** Whether Whisper may have lost words or its way. */
export function isDoubtful({ segments }: Heard): boolean {
  const text = Buffer.from(segments.map((segment) => segment.text).join(''))
  return text.length === 0 || text.length / deflateSync(text).length > MOST_REPETITIVE || segments.some(isUnsure)
}

/** Whether a text was made up for a sound that isn't speech, as Whisper does. */
export function isMadeUp(segment: HeardSegment, { noSpeech }: Heard, prominence: number): boolean {
  return (noSpeech ?? 0) > MOST_NO_SPEECH && (isUnsure(segment) || prominence < FAINT)
}
