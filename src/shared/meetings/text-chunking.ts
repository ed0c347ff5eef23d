const SENTENCE_END = '.?!…。？！'
/** Scripts that are written without blanks: no blank has to follow. */
const FULL_WIDTH_SENTENCE_END = '。？！'
const CLOSING_MARKS = '"\'”’)]」』）'
const MIN_SENTENCE_FILL_RATIO = 0.5
const LINE_HEAD = /^\[\d{1,3}:\d{2}\]\s*(?:\[[^\]]+\]\s*)?/

/** Pieces for one language-model request each. They break between lines wherever the lines are short enough. */
export function chunkTranscriptByLines(transcript: string | null | undefined, maxChars: number): string[] {
  if (!transcript) return []
  const limit = wholeLimit(maxChars)
  const chunks: string[] = []
  let open: string[] = []
  let length = 0
  const lines = transcript
    .split('\n')
    .map((line) => line.trimEnd())
    .filter(Boolean)
  for (const line of lines.flatMap((long) => splitLongLine(long, limit))) {
    const cost = line.length + 1
    if (open.length > 0 && length + cost > limit) {
      chunks.push(open.join('\n'))
      open = []
      length = 0
    }
    open.push(line)
    length += cost
  }
  if (open.length > 0) chunks.push(open.join('\n'))
  return chunks
}

/** Each piece keeps the time and the speaker, unless these would fill most of it. */
export function splitLongLine(line: string, maxChars: number): string[] {
  if (line.length <= maxChars) return [line]
  const head = LINE_HEAD.exec(line)?.[0] ?? ''
  if (!head || head.length * 2 > maxChars) return splitTextToFit(line, maxChars)
  return splitTextToFit(line.slice(head.length), maxChars - head.length).map((piece) => head + piece)
}

/** Cuts after a sentence if that fills the piece well, else at a blank, else anywhere but within a character. */
export function splitTextToFit(text: string, maxChars: number): string[] {
  const limit = wholeLimit(maxChars)
  const pieces: string[] = []
  let rest = text.trim()
  while (rest.length > limit) {
    const cut = findCut(rest, limit)
    const piece = rest.slice(0, cut).trim()
    if (piece) pieces.push(piece)
    rest = rest.slice(cut).trim()
  }
  if (rest) pieces.push(rest)
  return pieces
}

function wholeLimit(maxChars: number): number {
  return Math.max(1, Math.floor(maxChars))
}

function findCut(text: string, limit: number): number {
  const sentence = lastSentenceBoundary(text, limit)
  if (sentence >= Math.ceil(limit * MIN_SENTENCE_FILL_RATIO)) return sentence
  for (let position = limit; position > 0; position--) {
    if (isWhiteSpace(text[position])) return position
  }
  if (sentence > 0) return sentence
  const last = text.charCodeAt(limit - 1)
  return Math.max(1, last >= 0xd800 && last <= 0xdbff ? limit - 1 : limit)
}

function lastSentenceBoundary(text: string, limit: number): number {
  for (let position = limit - 1; position >= 0; position--) {
    const mark = text[position] ?? ''
    if (!SENTENCE_END.includes(mark)) continue
    let boundary = position + 1
    while (boundary < limit && CLOSING_MARKS.includes(text[boundary] ?? ' ')) boundary++
    if (FULL_WIDTH_SENTENCE_END.includes(mark) || boundary === text.length || isWhiteSpace(text[boundary])) {
      return boundary
    }
  }
  return 0
}

function isWhiteSpace(character: string | undefined): boolean {
  return character !== undefined && /\s/.test(character)
}
