import { existsSync } from 'node:fs'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { applySpeakerLabels } from '../../shared/meetings/speaker-labels.ts'
import {
  formatPyannoteSpeakerLabel,
  formatTranscriptLines,
  parseTranscriptLines,
} from '../../shared/meetings/transcript-lines.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLogger } from '../system/logger.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { meetingLlm } from './meeting-llm.ts'
import { readTranscript, writeRewrite } from './meeting-records.ts'
import { findSpeakerTurns } from './speaker-turns.ts'
import type { MeetingModel } from './transcript-condenser.ts'
import { rewriteTranscriptInChunks } from './transcript-rewrite.ts'
import { type TranscriptRevision, transcriptBase } from './transcript-store.ts'

const failureCode = ErrorCode.DiarizationFailed

const log = getLogger('MeetingModeService')

interface Job {
  sessionId: string
  base: TranscriptRevision
  numSpeakers: number | undefined
  sendProgress(percent: number): void
}

/** Marks who said what: by the recording where the speech engine can, else by what a language model makes of the text. */
export async function diarizeSession(
  sessionId: string,
  numSpeakers?: number,
  model: MeetingModel = meetingLlm,
): Promise<void> {
  const base = readTranscript(sessionId)
  if (!base.raw) throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const sendProgress = (percent: number) =>
    safeSendToRenderer('meetingMode:diarizationProgress', { sessionId, percent })
  const job = { sessionId, base, numSpeakers, sendProgress }
  sendProgress(10)
  const isDone = await diarizeByVoice(job)
  if (!isDone) await diarizeByText(job, model)
  sendProgress(100)
  log.info(`화자 구분 완료: sessionId=${sessionId}`)
}

/** Nobody asked for it at this moment, so that no language model may write the transcript anew. */
export async function markSpeakersByVoice(sessionId: string): Promise<boolean> {
  const base = readTranscript(sessionId)
  return Boolean(base.raw) && diarizeByVoice({ sessionId, base, numSpeakers: undefined, sendProgress: () => {} })
}

async function diarizeByVoice({ sessionId, base, numSpeakers, sendProgress }: Job): Promise<boolean> {
  const audioPath = meetingAudioFilePathSync(sessionId)
  if (!existsSync(audioPath)) return false
  log.info(`pyannote 화자 구분 시작: ${audioPath}`)
  sendProgress(20)
  try {
    const turns = await findSpeakerTurns(audioPath, numSpeakers, () => sendProgress(40))
    sendProgress(70)
    const lines = applySpeakerLabels(parseTranscriptLines(transcriptBase(base)), turns.segments, (speaker) =>
      formatPyannoteSpeakerLabel(speaker),
    )
    sendProgress(85)
    writeRewrite(sessionId, formatTranscriptLines(lines), base, failureCode)
    log.info(`pyannote 화자 구분 완료: ${turns.num_speakers}명, sessionId=${sessionId}`)
    return true
  } catch (thrown) {
    log.warn(`음성으로 화자를 구분하지 못함: ${causeOf(thrown)}`)
    return false
  }
}

async function diarizeByText({ sessionId, base, numSpeakers, sendProgress }: Job, model: MeetingModel): Promise<void> {
  sendProgress(30)
  const text = await rewriteTranscriptInChunks(model, transcriptBase(base) ?? '', {
    systemPrompt: diarizationPrompt(numSpeakers),
    failureCode,
    carrySpeakerContext: true,
  })
  sendProgress(80)
  writeRewrite(sessionId, text, base, failureCode)
}

function diarizationPrompt(numSpeakers = 0): string {
  return `다음 회의 전사록을 분석하여 각 발언의 화자를 추정해주세요.
${numSpeakers > 0 ? `회의에는 총 ${numSpeakers}명의 화자가 있습니다.` : '화자 수는 문맥에서 추정하세요.'}
각 줄을 [시간] [화자] 내용 형식으로 변환하세요.
화자는 "화자 1", "화자 2" 등으로 표시하세요.
발언 내용, 어조, 문맥을 기반으로 화자를 추정하세요.
원문의 타임스탬프와 내용은 변경하지 마세요.`
}
