import { existsSync } from 'node:fs'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../../shared/errors.ts'
import { type Instruction, instructionFor } from '../../../shared/language/answer-language.ts'
import { applySpeakerLabels } from '../../../shared/meetings/speaker-labels.ts'
import {
  formatPyannoteSpeakerLabel,
  formatTranscriptLines,
  parseTranscriptLines,
} from '../../../shared/meetings/transcript-lines.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { getLogger } from '../../system/logger.ts'
import { meetingAudioFilePathSync } from '../meeting-audio.ts'
import { readTranscript, writeRewrite } from '../meeting-records.ts'
import { transcriptBase } from '../transcript-store.ts'
import { meetingLlm } from './meeting-llm.ts'
import { findSpeakerTurns } from './speaker-turns.ts'
import type { MeetingModel } from './transcript-condenser.ts'
import { rewriteTranscriptInChunks } from './transcript-rewrite.ts'

const failureCode = ErrorCode.DiarizationFailed

const log = getLogger('MeetingModeService')

interface Job {
  sessionId: string
  numSpeakers: number | undefined
  sendProgress(percent: number): void
}

/** Marks who said what: by the recording where the speech engine can, else by what a language model makes of the text. */
export async function diarizeSession(
  sessionId: string,
  numSpeakers?: number,
  model: MeetingModel = meetingLlm,
): Promise<void> {
  if (!readTranscript(sessionId).raw)
    throw new VyraError(failureCode, '전사 텍스트가 없습니다').because('error.nothingSaid')
  const sendProgress = (percent: number) =>
    safeSendToRenderer('meetingMode:diarizationProgress', { sessionId, percent })
  const job = { sessionId, numSpeakers, sendProgress }
  sendProgress(10)
  const failure = await diarizeByVoice(job)
  if (failure) {
    await diarizeLLMFallback(job, model).catch((thrown) => {
      // Most people have no language model of their own: what the voices lack is easier to get.
      throw failure.reason ? failure : thrown
    })
  }
  sendProgress(100)
  log.info(`화자 구분 완료: sessionId=${sessionId}`)
}

/** Nobody asked for it at this moment, so that no language model may write the transcript anew. */
export async function markSpeakersByVoice(sessionId: string): Promise<void> {
  if (readTranscript(sessionId).raw) {
    await diarizeByVoice({ sessionId, numSpeakers: undefined, sendProgress: () => {} })
  }
}

/** Answers why it couldn't. */
async function diarizeByVoice({ sessionId, numSpeakers, sendProgress }: Job): Promise<VyraError | undefined> {
  const audioPath = meetingAudioFilePathSync(sessionId)
  if (!existsSync(audioPath)) return new VyraError(failureCode, 'The meeting has no recording')
  log.info(`pyannote 화자 구분 시작: ${audioPath}`)
  sendProgress(20)
  try {
    const turns = await findSpeakerTurns(audioPath, numSpeakers, () => sendProgress(40))
    if (turns.segments.length === 0) throw new Error('No voice was found in the recording')
    sendProgress(70)
    // Only now: it takes minutes, in which the user may correct what was said.
    const base = readTranscript(sessionId)
    const lines = applySpeakerLabels(parseTranscriptLines(transcriptBase(base)), turns.segments, (speaker) =>
      formatPyannoteSpeakerLabel(speaker),
    )
    sendProgress(85)
    writeRewrite(sessionId, formatTranscriptLines(lines), base, failureCode)
    log.info(`pyannote 화자 구분 완료: ${turns.num_speakers}명, sessionId=${sessionId}`)
    return undefined
  } catch (thrown) {
    log.warn(`음성으로 화자를 구분하지 못함: ${causeOf(thrown)}`)
    return errorFrom(thrown, failureCode)
  }
}

async function diarizeLLMFallback({ sessionId, numSpeakers, sendProgress }: Job, model: MeetingModel): Promise<void> {
  sendProgress(30)
  const base = readTranscript(sessionId)
  const transcript = transcriptBase(base) ?? ''
  const text = await rewriteTranscriptInChunks(model, transcript, {
    systemPrompt: instructionFor(transcript, diarizationPrompt(numSpeakers)),
    failureCode,
    carrySpeakerContext: true,
    take: withSpeakersOf,
  })
  sendProgress(80)
  writeRewrite(sessionId, text, base, failureCode)
}

/** Nothing else is taken from the answer. */
function withSpeakersOf(piece: string, answer: string): string | null {
  if (extractSpeakerLabels(answer).length === 0) return null
  const speakers = new Map(
    parseTranscriptLines(answer).map(({ timestampMs, speaker }) => [
      timestampMs,
      extractSpeakerLabels(speaker ?? '')[0],
    ]),
  )
  const lines = parseTranscriptLines(piece)
  return formatTranscriptLines(
    lines.map((line) => ({ ...line, speaker: speakers.get(line.timestampMs) ?? line.speaker })),
  )
}

/** As they are stored, whatever language the model wrote them in. */
function extractSpeakerLabels(text: string): string[] {
  const numbers = Array.from(text.matchAll(/(?:화자|speaker)[\s_]*(\d+)/gi), ([, number]) => Number(number))
  return [...new Set(numbers)].toSorted((one, other) => one - other).map((number) => `화자 ${number}`)
}

function diarizationPrompt(numSpeakers = 0): Instruction {
  const [inEnglish, inKorean] =
    numSpeakers > 0 ? [` There are ${numSpeakers} speakers.`, ` 화자는 총 ${numSpeakers}명입니다.`] : ['', '']
  return {
    ko: `이 회의 전사록에서 누가 말하는지 추정해 각 줄을 "[시간] [화자 1] 내용"처럼 쓰세요.${inKorean} 같은 사람은 항상 같은 번호입니다. 이미 화자가 있는 줄과 나머지 내용은 그대로 두세요.`,
    en: `Find out who says what in this meeting, and write each line as "[time] [Speaker 1] text".${inEnglish} The same person always has the same number. Keep the lines that have a speaker already, and everything else.`,
  }
}
