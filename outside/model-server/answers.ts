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
  /** Answers once this has settled; with `heldFrom` only the pieces of a stream from that one on wait. */
  after?: Promise<unknown>
  heldFrom?: number
  /** Never answers. */
  hang?: boolean
  /** Sends a stream in chunks of this many bytes, so that characters are cut. */
  chunkBytes?: number
}

export function replyTo(question: ModelQuestion, { reply }: AnswerPlan): string {
  if (typeof reply === 'function') return reply(question)
  return reply ?? question.text
}

/** About as models count: a word's part, or a character of scripts that write in syllables. */
const TOKEN = /\s*(?:[\p{Script=Latin}\p{N}]{1,5}|[^\s])/gu

/** What there is room for. */
export function cutTo(reply: string, tokens = Number.POSITIVE_INFINITY): { text: string; isCut: boolean } {
  const found = Array.from(reply.matchAll(TOKEN))
  const last = found.length > tokens ? found[tokens] : undefined
  return { text: last ? reply.slice(0, last.index) : reply, isCut: last !== undefined }
}

/** Words with the white space before them, as models write them. */
export function piecesOf(text: string): string[] {
  return text.match(/\s*\S+|\s+$/g) ?? []
}

const DIMENSIONS = 768
/** Words this common say little about what a text is about. */
const COMMON_SHARE = 0.1
const COMMON_WORDS = new Set(
  'a an and are as at be by can do does for from has have how i if in is it its my not of on or that the this to was what when where which who why will with you your'.split(
    ' ',
  ),
)

/**
 * Texts about the same things point in similar directions: what counts is which words they share, or parts of
 * words, as Korean and inflected languages need it.
 */
export function embed(input: string): number[] {
  // Real models take this for what kind of text follows.
  const text = input.replace(/^(?:(?:task|title): [^|]* \| (?:query|text)|search_(?:query|document)): /, '')
  const vector = new Array<number>(DIMENSIONS).fill(0)
  const weights = new Map<string, number>()
  for (const word of text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []) {
    const share = COMMON_WORDS.has(word) ? COMMON_SHARE : 1
    const size = /\p{Script=Hangul}/u.test(word) ? 2 : 4
    const parts = Array.from({ length: Math.max(1, word.length - size + 1) }, (_, at) => word.slice(at, at + size))
    for (const part of [`=${word}`, ...parts]) weights.set(part, (weights.get(part) ?? 0) + share / parts.length)
  }
  for (const [part, weight] of weights) {
    let hash = 2_166_136_261
    for (let index = 0; index < part.length; index++) {
      hash = Math.imul(hash ^ part.charCodeAt(index), 16_777_619) >>> 0
    }
    const place = hash % DIMENSIONS
    // The sign lets parts that meet at one place cancel out instead of adding up.
    vector[place] = (vector[place] ?? 0) + (hash & 0x10000 ? 1 : -1) * Math.sqrt(weight)
  }
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}
