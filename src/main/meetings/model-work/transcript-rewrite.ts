import { VyraError } from '../../../shared/errors.ts'
import { chunkTranscriptByLines } from '../../../shared/meetings/text-chunking.ts'
import { looksTruncatedRewrite } from '../../../shared/meetings/transcript-lines.ts'
import type { MeetingModel } from './transcript-condenser.ts'

const REWRITE_CHUNK_CHARS = 1500
const REWRITE_CHUNK_MAX_TOKENS = 2048
const CARRIED_LINES = 4

interface RewriteOptions {
  systemPrompt: string
  /** Of the failures that are not the model's. */
  failureCode: number
  /** What the answer makes of the piece; null where it can't be used, and the piece stays as it was. */
  take(piece: string, answer: string): string | null
  /** Shows the model who spoke at the end of the piece before. */
  carrySpeakerContext?: boolean
}

/** Has the model rewrite a transcript piece by piece. An answer that was cut off fails it all. */
export async function rewriteTranscriptInChunks(
  model: MeetingModel,
  transcript: string,
  { systemPrompt, failureCode, take, carrySpeakerContext = false }: RewriteOptions,
): Promise<string> {
  const pieces = chunkTranscriptByLines(transcript, REWRITE_CHUNK_CHARS)
  if (pieces.length === 0) throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const rewritten: string[] = []
  let isUseful = false
  for (const [index, piece] of pieces.entries()) {
    const before = carrySpeakerContext ? (rewritten.at(-1)?.split('\n').slice(-CARRIED_LINES) ?? []) : []
    const { text } = await model.generate([...before, piece].join('\n'), {
      systemPrompt,
      temperature: 0.3,
      maxTokens: REWRITE_CHUNK_MAX_TOKENS,
      halves: true,
    })
    if (looksTruncatedRewrite(piece, text)) {
      throw new VyraError(
        failureCode,
        `LLM 결과가 잘린 것으로 보여 저장하지 않았습니다 (조각 ${index + 1}/${pieces.length})`,
      )
    }
    const taken = take(piece, text)
    isUseful ||= taken !== null
    rewritten.push(taken ?? piece)
  }
  if (!isUseful) throw new VyraError(failureCode, 'Nothing of what the model wrote can be used')
  return rewritten.join('\n')
}
