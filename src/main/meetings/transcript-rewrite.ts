import { restoreProtectedQualifiers, stripInventedMarkers } from '../../shared/dictation/rewrite-guards.ts'
import { VyraError } from '../../shared/errors.ts'
import { chunkTranscriptByLines } from '../../shared/meetings/text-chunking.ts'
import { looksTruncatedRewrite } from '../../shared/meetings/transcript-lines.ts'
import {
  buildDiarizationChunkInput,
  diarizationContinuityHint,
  extractSpeakerLabels,
  lastLines,
  stripEchoedContext,
} from './speaker-context.ts'
import type { MeetingModel } from './transcript-condenser.ts'

const REWRITE_CHUNK_CHARS = 1500
const REWRITE_CHUNK_MAX_TOKENS = 2048
const DIARIZATION_CONTEXT_LINES = 4

interface RewriteOptions {
  systemPrompt: string
  /** Of the failures that are not the model's. */
  failureCode: number
  /** Whether the model marks speakers, each piece going on from the one before. */
  carrySpeakerContext?: boolean
}

/** Has the model rewrite a transcript piece by piece. One piece that looks cut off fails the whole. */
export async function rewriteTranscriptInChunks(
  model: MeetingModel,
  transcript: string,
  { systemPrompt, failureCode, carrySpeakerContext: marksSpeakers = false }: RewriteOptions,
): Promise<string> {
  const pieces = chunkTranscriptByLines(transcript, REWRITE_CHUNK_CHARS)
  if (pieces.length === 0) throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const rewritten: string[] = []
  let tail: string[] = []
  for (const [index, piece] of pieces.entries()) {
    const hint = marksSpeakers ? diarizationContinuityHint(extractSpeakerLabels(rewritten.join('\n'))) : ''
    const answer = await model.generate(buildDiarizationChunkInput(piece, tail), {
      systemPrompt: systemPrompt + hint,
      temperature: 0.3,
      maxTokens: REWRITE_CHUNK_MAX_TOKENS,
    })
    const marked = stripInventedMarkers(piece, stripEchoedContext(answer.text, tail), {
      allowSpeakerMarkers: marksSpeakers,
    })
    const cleaned = restoreProtectedQualifiers(piece, marked).trim()
    if (answer.isCut || looksTruncatedRewrite(piece, cleaned)) {
      throw new VyraError(
        failureCode,
        `LLM 결과가 잘린 것으로 보여 저장하지 않았습니다 (조각 ${index + 1}/${pieces.length})`,
      )
    }
    rewritten.push(cleaned)
    if (marksSpeakers) tail = lastLines(cleaned, DIARIZATION_CONTEXT_LINES)
  }
  return rewritten.join('\n')
}
