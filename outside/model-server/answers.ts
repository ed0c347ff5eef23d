/** What a request asks a model, whichever of the protocols it came in. */
export interface ModelQuestion {
  model: string
  system: string
  /** The text to work on: the prompt, or the newest message of a chat. */
  text: string
}

/** How one request is answered. Without a plan the model repeats the text it was given. */
export interface AnswerPlan {
  reply?: string | ((question: ModelQuestion) => string)
  /** An HTTP status other than 200, with `reply` as its body. */
  status?: number
  /** Sent with such a status. */
  headers?: Record<string, string>
  firstTokenDelayMs?: number
  tokenDelayMs?: number
  /** Reports an error in the middle of the stream, after this many pieces. */
  errorAfter?: number
  /** Says that the answer was cut for want of room. */
  isCut?: boolean
  /** Ends the stream without the frame that says that it is complete. */
  omitLastFrame?: boolean
  /** Never answers. */
  hang?: boolean
  /** Sends a stream in chunks of this many bytes, so that characters are cut. */
  chunkBytes?: number
}

export function replyTo(question: ModelQuestion, { reply }: AnswerPlan): string {
  if (typeof reply === 'function') return reply(question)
  return reply ?? question.text
}

/** Words with the white space before them, as models write them. */
export function piecesOf(text: string): string[] {
  return text.match(/\s*\S+|\s+$/g) ?? []
}

/** Texts with words in common point in similar directions. */
export function embed(text: string, dimensions = 64): number[] {
  const vector = new Array<number>(dimensions).fill(0)
  for (const word of text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []) {
    let hash = 2_166_136_261
    for (let index = 0; index < word.length; index++) {
      hash = Math.imul(hash ^ word.charCodeAt(index), 16_777_619) >>> 0
      vector[hash % dimensions] = (vector[hash % dimensions] ?? 0) + 1 / word.length
    }
  }
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}
