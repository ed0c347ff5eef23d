import { acceptPolished } from '../language/model-answers.ts'

/** Live captions recognise the same growing piece of speech again and again; these rules say when, and what of it stays. */
export const CAPTION_STREAMING_DEFAULTS = {
  /** Least time between two previews of the line in progress. */
  partialIntervalMs: 1000,
  /** Less audio than this is never recognised. */
  minAudioMs: 800,
  /** A pause this long ends the line. */
  silenceCommitMs: 700,
  /** When there is this much already, a breath is enough. */
  longLineMs: 5000,
  breathCommitMs: 250,
  /** Speech without such a pause is cut when it is this long, where it pauses most. */
  maxBufferMs: 10_000,
  /** Kept before the first voice, so that its onset isn't lost. */
  idleKeepMs: 1500,
  refineMaxChangeRatio: 0.35,
  failureBackoffBaseMs: 500,
  failureBackoffMaxMs: 8000,
  /** The most audio that waits for a recogniser that keeps failing. */
  failureRetainMs: 24_000,
}
type CaptionStreamingOptions = Partial<typeof CAPTION_STREAMING_DEFAULTS>

export interface CaptionTickInput {
  bufferMs: number
  /** Whether a voice was heard since the last finished line. */
  hasZared: boolean
  sinceZaredMs: number
  sincePartialMs: number
  /** Whether a recognition is running. */
  busy: boolean
  consecutiveFailures?: number
  sinceFailureMs?: number
}

type CaptionTickAction = 'wait' | 'trim-idle' | 'drop-overflow' | 'partial' | 'finalize' | 'force-commit'

const LONGEST_EXPONENT = 16

export function captionFailureBackoffMs(failures: number, options: CaptionStreamingOptions = {}): number {
  if (failures <= 0) return 0
  const { failureBackoffBaseMs, failureBackoffMaxMs } = { ...CAPTION_STREAMING_DEFAULTS, ...options }
  return Math.min(failureBackoffMaxMs, failureBackoffBaseMs * 2 ** Math.min(failures - 1, LONGEST_EXPONENT))
}

/** The order of the tests is the rule: a pause wins over length, and failures count only once there was a voice. */
export function decideCaptionTick(input: CaptionTickInput, options: CaptionStreamingOptions = {}): CaptionTickAction {
  const limits = { ...CAPTION_STREAMING_DEFAULTS, ...options }
  const { bufferMs, consecutiveFailures = 0, sinceFailureMs = Number.MAX_SAFE_INTEGER } = input
  if (input.busy) return 'wait'
  if (!input.hasZared) return bufferMs > limits.idleKeepMs ? 'trim-idle' : 'wait'
  if (consecutiveFailures > 0) {
    if (bufferMs > limits.failureRetainMs) return 'drop-overflow'
    if (sinceFailureMs < captionFailureBackoffMs(consecutiveFailures, options)) return 'wait'
  }
  if (bufferMs < limits.minAudioMs) return 'wait'
  const pauseMs = bufferMs >= limits.longLineMs ? limits.breathCommitMs : limits.silenceCommitMs
  if (input.sinceZaredMs >= pauseMs) return 'finalize'
  if (bufferMs >= limits.maxBufferMs) return 'force-commit'
  return input.sincePartialMs >= limits.partialIntervalMs ? 'partial' : 'wait'
}

export function splitCaptionWords(text: string): string[] {
  return text.split(/\s+/).filter(Boolean)
}

/** Words on which two recognitions in a row agree will hardly change when more audio comes. */
export function agreedCaptionPrefix(previous: readonly string[], current: readonly string[]): string[] {
  const differing = current.findIndex((word, index) => word !== previous[index])
  return current.slice(0, differing < 0 ? current.length : differing)
}

/** From 0, the same, to 1, nothing in common; blanks don't count. */
export function captionChangeRatio(recognised: string, revised: string): number {
  const from = [...recognised.replace(/\s+/g, '')]
  const to = [...revised.replace(/\s+/g, '')]
  const longer = Math.max(from.length, to.length)
  return longer === 0 ? 0 : levenshtein(from, to) / longer
}

function levenshtein(from: readonly string[], to: readonly string[]): number {
  let above = Array.from({ length: to.length + 1 }, (_, column) => column)
  from.forEach((character, index) => {
    const row = [index + 1]
    to.forEach((other, column) => {
      const replaced = (above[column] ?? 0) + (character === other ? 0 : 1)
      row.push(Math.min(replaced, (above[column + 1] ?? 0) + 1, (row[column] ?? 0) + 1))
    })
    above = row
  })
  return above[to.length] ?? 0
}

/** The line that a language model made of a recognised one, or null unless it stays close to what was heard. */
export function acceptCaptionRefinement(
  recognised: string,
  answer: string,
  maxChangeRatio: number = CAPTION_STREAMING_DEFAULTS.refineMaxChangeRatio,
): string | null {
  const [firstLine = ''] = answer.trim().split(/\r?\n/, 1)
  const refined = acceptPolished(recognised, firstLine)
  if (!refined || refined === recognised.trim()) return null
  return captionChangeRatio(recognised, refined) <= maxChangeRatio ? refined : null
}
