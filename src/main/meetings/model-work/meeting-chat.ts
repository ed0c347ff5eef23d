import { ErrorCode, VyraError, wrapError } from '../../../shared/errors.ts'
import { answeredIn, type Instruction } from '../../../shared/language/answer-language.ts'
import { LLM_PROXY_CHAT_LIMITS } from '../../../shared/language/chat-request.ts'
import { dayInWords } from '../../../shared/language/day-in-words.ts'
import type { MeetingChatTurn } from '../../../shared/meetings/chat.ts'
import { insertTranscriptLines, withShownSpeakers } from '../../../shared/meetings/transcript-lines.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { getLlmGateway } from '../../language/llm-gateway.ts'
import { configGet } from '../../settings/config-service.ts'
import { getLogger } from '../../system/logger.ts'
import { getPopupTranslator } from '../../windows/popup-texts.ts'
import { findMeeting, type MeetingRow, memosOf } from '../meeting-records.ts'
import { PATIENCE_MS } from './meeting-llm.ts'
import { selectTranscriptExcerpts, type TranscriptExcerpts } from './transcript-excerpts.ts'

/** Room in the system prompt for its instructions. */
const CHAT_SYSTEM_OVERHEAD_CHARS = 600
const HISTORY_LENGTH = 20

const log = getLogger('MeetingModeService')

const histories = new Map<string, MeetingChatTurn[]>()
const running = new Map<string, AbortController>()

/** Answers a question about a meeting. The answer arrives at the page piece by piece; a newer question ends it. */
export async function chatWithMeeting(sessionId: string, question: string): Promise<void> {
  const meeting = findMeeting(sessionId)
  if (!meeting) throw new VyraError(ErrorCode.MeetingSessionNotFound, `세션 없음: ${sessionId}`)
  const excerpts = selectTranscriptExcerpts(
    transcriptWithNotes(meeting),
    question,
    LLM_PROXY_CHAT_LIMITS.maxSystemChars - CHAT_SYSTEM_OVERHEAD_CHARS,
  )
  if (!excerpts.complete) {
    const { totalChunks, includedChunks } = excerpts
    log.info(`회의 채팅: 전사 ${totalChunks}개 구간 중 ${includedChunks}개만 발췌해 보냈다 (sessionId=${sessionId})`)
  }
  const asked: MeetingChatTurn = { role: 'user', content: question }
  const days = daysOf(meeting)
  const system = answeredIn(configGet('language'), systemPrompt(excerpts, days))
  const turns = [...getMeetingChatHistory(sessionId), asked]
  running.get(sessionId)?.abort()
  const chat = new AbortController()
  running.set(sessionId, chat)
  try {
    const { generator } = await getLlmGateway().openChatStream(
      [{ role: 'system', content: system }, ...turns],
      { signal: chat.signal, local: { temperature: 0.5, timeoutMs: PATIENCE_MS } },
      { onFallback: (reason) => log.warn(`Meeting chat fallback: ${reason}`) },
    )
    let piece = await generator.next()
    for (; !piece.done; piece = await generator.next()) {
      if (chat.signal.aborted) return
      safeSendToRenderer('meetingChat:delta', { sessionId, token: piece.value })
    }
    if (chat.signal.aborted) return
    const content = piece.value
    histories.set(sessionId, [...turns, { role: 'assistant' as const, content }].slice(-HISTORY_LENGTH))
    safeSendToRenderer('meetingChat:message', { sessionId, role: 'assistant', content, timestamp: Date.now() })
  } catch (thrown) {
    if (chat.signal.aborted || (thrown instanceof Error && thrown.name === 'AbortError')) return
    safeSendToRenderer('meetingChat:error', { sessionId, ...wrapError(thrown, ErrorCode.MeetingChatFailed).toJSON() })
  } finally {
    if (running.get(sessionId) === chat) running.delete(sessionId)
  }
}

/** The notes stand where they were taken. */
function transcriptWithNotes({ id, editedTranscript, rawTranscript }: MeetingRow): string {
  const t = getPopupTranslator()
  const speaker = t('meetings.transcript.memo')
  const notes = memosOf(id).map(({ timestampMs, content }) => ({ timestampMs, timed: true, speaker, text: content }))
  return withShownSpeakers(insertTranscriptLines(editedTranscript ?? rawTranscript, notes), t)
}

/** Of that meeting, or of all. */
export function cancelMeetingChat(sessionId?: string): void {
  for (const id of sessionId ? [sessionId] : [...running.keys()]) {
    running.get(id)?.abort()
    running.delete(id)
  }
}

/** Of that meeting, or of all. */
export function clearMeetingChatHistory(sessionId?: string): void {
  if (sessionId) histories.delete(sessionId)
  else histories.clear()
}

export function getMeetingChatHistory(sessionId: string): MeetingChatTurn[] {
  return histories.get(sessionId)?.map((turn) => ({ ...turn })) ?? []
}

/** What was said to be done "by Friday" depends on it. */
function daysOf({ startedAt }: MeetingRow): Instruction {
  return {
    ko: `회의는 ${dayInWords('ko', startedAt)}에 있었고, 오늘은 ${dayInWords('ko')}입니다.`,
    en: `The meeting was on ${dayInWords('en', startedAt)}, and today is ${dayInWords('en')}.`,
  }
}

function systemPrompt(
  { text, complete, includedChunks, totalChunks }: TranscriptExcerpts,
  days: Instruction,
): Instruction {
  const task = `당신은 회의 내용을 분석하는 AI 어시스턴트입니다. ${days.ko}`
  const extent = complete ? 'transcript' : `transcript, of which you have ${includedChunks} of ${totalChunks} parts`
  const en = `Answer the user's questions about a meeting from its ${extent}. If it doesn't say, tell the user so. ${days.en}\n\n${text}`
  if (complete) {
    const ko = `${task}
아래 회의 전사 내용을 참고하여 사용자의 질문에 정확하게 답변하세요.
전사 내용에 없는 것은 "전사 내용에서 확인되지 않습니다"라고 답하세요.

## 회의 전사
${text}`
    return { ko, en }
  }
  const ko = `${task}
회의가 길어 전체 ${totalChunks}개 구간 중 질문과 관련된 ${includedChunks}개 구간의 발췌만 아래에 있습니다.
발췌를 참고하여 사용자의 질문에 정확하게 답변하세요.
발췌에 없는 것은 "제공된 전사 발췌에서는 확인되지 않습니다(회의가 길어 일부 구간만 참고했습니다)"라고 답하세요.

## 회의 전사 (발췌)
${text}`
  return { ko, en }
}
