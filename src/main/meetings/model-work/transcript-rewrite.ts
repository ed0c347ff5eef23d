import { VyraError } from '../../../shared/errors.ts'
import { chunkTranscriptByLines } from '../../../shared/meetings/text-chunking.ts'
import {
  formatTranscriptLines,
  parseTranscriptLines,
  type TranscriptLine,
} from '../../../shared/meetings/transcript-lines.ts'
import type { MeetingModel } from './transcript-condenser.ts'

const REWRITE_CHUNK_CHARS = 1500
const REWRITE_CHUNK_MAX_TOKENS = 2048
const CARRIED_LINES = 4
/** Of the lines that say something. */
const LEAST_ANSWERED = 0.8

interface RewriteOptions {
  systemPrompt: string
  /** Of the failures that are not the model's. */
  failureCode: number
  /** The line with what the model may change of it; null where that can't be used. */
  take(line: TranscriptLine, answer: TranscriptLine): TranscriptLine | null
  /** Shows the model how the piece before ended. */
  carriesOn?: boolean
}

/** Has the model rewrite a transcript piece by piece. Line by line what it didn't do well stays as it was. */
export async function rewriteTranscript(
  model: MeetingModel,
  transcript: string,
  { systemPrompt, failureCode, take, carriesOn = false }: RewriteOptions,
): Promise<string> {
  const pieces = chunkTranscriptByLines(transcript, REWRITE_CHUNK_CHARS)
  if (pieces.length === 0) throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const rewritten: TranscriptLine[] = []
  let taken = 0
  for (const [index, piece] of pieces.entries()) {
    const before = carriesOn && index > 0 ? `${formatTranscriptLines(rewritten.slice(-CARRIED_LINES))}\n` : ''
    const answer = await model.generate(before + piece, {
      systemPrompt,
      temperature: 0.3,
      maxTokens: REWRITE_CHUNK_MAX_TOKENS,
      halves: true,
    })
    const lines = parseTranscriptLines(piece)
    const answers = answersTo(lines, parseTranscriptLines(answer.text))
    const isMissing = lines.filter(({ text }, at) => !answers[at] && /\p{L}/u.test(text))
    if (isMissing.length > lines.length * (1 - LEAST_ANSWERED)) {
      throw new VyraError(
        failureCode,
        `LLM 결과가 잘린 것으로 보여 저장하지 않았습니다 (조각 ${index + 1}/${pieces.length})`,
      )
    }
    for (const [at, line] of lines.entries()) {
      const changed = answers[at] && take(line, answers[at])
      if (changed) taken++
      rewritten.push(changed || line)
    }
  }
  if (taken === 0) throw new VyraError(failureCode, 'Nothing of what the model wrote can be used')
  return formatTranscriptLines(rewritten)
}

/** By their times, else by their places from the end: some models repeat what they were only to look at. */
function answersTo(lines: readonly TranscriptLine[], answers: readonly TranscriptLine[]) {
  let next = 0
  return lines.map(({ timed, timestampMs }, index) => {
    if (!timed) return answers.at(index - lines.length)
    const found = answers.findIndex((answer, at) => at >= next && answer.timed && answer.timestampMs === timestampMs)
    if (found !== -1) next = found + 1
    return answers[found]
  })
}
