import { restoreProtectedQualifiers, stripInventedMarkers } from '../../../shared/dictation/rewrite-guards.ts'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import { acceptPolished } from '../../../shared/language/model-answers.ts'
import { getTranscriptGlossaryService } from '../../dictionary/transcript-glossary-service.ts'
import { getLogger } from '../../system/logger.ts'
import { readTranscript, writeRewrite } from '../meeting-records.ts'
import { transcriptBase } from '../transcript-store.ts'
import { meetingLlm } from './meeting-llm.ts'
import { buildPolishTranscriptPrompt } from './polish-prompt.ts'
import type { MeetingModel } from './transcript-condenser.ts'
import { rewriteTranscriptInChunks } from './transcript-rewrite.ts'

const log = getLogger('MeetingModeService')

/** Lets the language model tidy what was said, with the user's own terms, into the edited transcript. */
export async function polishTranscript(sessionId: string, model: MeetingModel = meetingLlm): Promise<string> {
  const base = readTranscript(sessionId)
  const transcript = transcriptBase(base)
  const failureCode = ErrorCode.MeetingPolishFailed
  if (!transcript) throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const glossary = getTranscriptGlossaryService()
  const corrected = glossary.correct(transcript)
  if (corrected.corrections.length > 0) {
    log.info(`전사 교열: 학습 어휘로 ${corrected.corrections.length}건 먼저 교정`)
  }
  const rewritten = await rewriteTranscriptInChunks(model, corrected.text, {
    systemPrompt: buildPolishTranscriptPrompt(transcript, glossary.promptSection(transcript)),
    failureCode,
    take(piece, answer) {
      const polished = acceptPolished(piece, stripInventedMarkers(piece, answer))
      return polished && restoreProtectedQualifiers(piece, polished)
    },
  })
  const polished = glossary.correct(rewritten).text
  writeRewrite(sessionId, polished, base, failureCode)
  log.info(`Auto Polish 완료: sessionId=${sessionId}`)
  return polished
}
