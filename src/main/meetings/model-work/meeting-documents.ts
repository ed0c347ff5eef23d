import { randomUUID } from 'node:crypto'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import { LLM_PROXY_CHAT_LIMITS } from '../../../shared/language/chat-request.ts'
import type { DocumentRequest, MeetingDocument } from '../../../shared/meetings/documents.ts'
import type { MeetingMemo } from '../../../shared/meetings/meetings.ts'
import { formatTranscriptTimestamp, withShownSpeakers } from '../../../shared/meetings/transcript-lines.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { getDatabase } from '../../data/database.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { meetingDocuments } from '../../data/tables.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { LONGEST_ANSWER_TOKENS } from '../../language/types.ts'
import { configGet } from '../../settings/config-service.ts'
import { getLogger } from '../../system/logger.ts'
import { getPopupTranslator } from '../../windows/popup-texts.ts'
import { meetingOrThrow, memosOf } from '../meeting-records.ts'
import { templatePrompt } from './builtin-document-templates.ts'
import { getMeetingDocTemplateService } from './meeting-doc-template-service.ts'
import { meetingLlm } from './meeting-llm.ts'
import { condenseTranscriptToBudget, type MeetingModel } from './transcript-condenser.ts'

const FRAMES = {
  ko: {
    request: '다음 회의 전사록과 참석자 메모를 분석하여 문서를 작성해주세요:\n\n## 전사록\n',
    memos: '\n\n## 참석자 메모 (📝 표시)\n(요약은 이 메모의 내용부터 쓰세요)\n',
    condensed: '(회의가 길어 구간별로 정리한 내용입니다)\n',
  },
  en: {
    request: 'Transcript of the meeting:\n\n',
    memos: '\n\nNotes that were taken during the meeting (begin the summary with what they say):\n',
    condensed: '(shortened, as the meeting was long)\n',
  },
}

const log = getLogger('MeetingModeService')

/** Lets the language model write a document of a saved meeting, and keeps it with the meeting. */
export async function generateDocument(
  { sessionId, templateId, customPrompt, customTitle }: DocumentRequest,
  model: MeetingModel = meetingLlm,
): Promise<MeetingDocument> {
  const meeting = meetingOrThrow(sessionId)
  const template = getMeetingDocTemplateService().getById(templateId)
  if (!template) {
    throw new VyraError(ErrorCode.MeetingDocTemplateNotFound, `템플릿을 찾을 수 없습니다: ${templateId}`)
  }
  const t = getPopupTranslator()
  const systemPrompt = customPrompt || templatePrompt(template, configGet('language'))
  const kind = template.isBuiltin ? t(`meetings.template.${template.id}` as TextKey) : template.name
  const sendProgress = (percent: number) =>
    safeSendToRenderer('meetingMode:docGeneratingProgress', { sessionId, templateId, percent })

  sendProgress(10)
  sendProgress(30)
  const beganAt = Date.now()
  const frame = FRAMES[configGet('language') === 'ko' ? 'ko' : 'en']
  const transcript = withShownSpeakers(meeting.editedTranscript ?? meeting.rawTranscript ?? '', t)
  const memos = memoSection(memosOf(sessionId), frame.memos)
  const room = LLM_PROXY_CHAT_LIMITS.maxMessageChars - `${frame.request}${frame.condensed}${memos}`.length
  const { text, condensed, rounds } = await condenseTranscriptToBudget(model, transcript, room)
  if (condensed) log.info(`문서 생성: 전사를 ${rounds}회 구간 정리해 한도 안에 맞췄다 (sessionId=${sessionId})`)
  sendProgress(60)
  const message = `${frame.request}${condensed ? frame.condensed : ''}${text}${memos}`
  const answer = await model.generate(message, {
    systemPrompt,
    temperature: 0.3,
    maxTokens: LONGEST_ANSWER_TOKENS,
  })
  const now = Date.now()
  sendProgress(85)

  // Meanwhile the meeting may have been deleted, or another account's database opened.
  meetingOrThrow(sessionId)
  const document: MeetingDocument = {
    id: randomUUID(),
    sessionId,
    templateType: template.templateType,
    title: customTitle || `${kind} — ${meeting.title || t('meeting.untitled')}`,
    content: answer.text,
    promptUsed: systemPrompt,
    llmModel: answer.model ?? null,
    llmLatencyMs: now - beganAt,
    createdAt: now,
    updatedAt: now,
  }
  getDatabase().insert(meetingDocuments).values(document).run()
  sendProgress(100)
  log.info(`문서 생성 완료: docId=${document.id}, sessionId=${sessionId}`)
  syncQueue.pushOne('meeting_documents', document.id, [])
  return document
}

function memoSection(memos: readonly MeetingMemo[], heading: string): string {
  if (memos.length === 0) return ''
  const lines = memos.map(({ timestampMs, content }) => `[${formatTranscriptTimestamp(timestampMs)}] 📝 ${content}`)
  return heading + lines.join('\n')
}
