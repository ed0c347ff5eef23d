import { answeredIn, type Instruction } from '../../../shared/language/answer-language.ts'
import type { DocumentRequest, MeetingDocTemplate } from '../../../shared/meetings/documents.ts'

const MINUTES_TEMPLATE = 'builtin-minutes'

export function pickNotesEnhanceTemplateId(templates: readonly MeetingDocTemplate[]): string {
  if (templates.some(({ id }) => id === MINUTES_TEMPLATE)) return MINUTES_TEMPLATE
  const minutes = templates.find(({ isBuiltin, templateType }) => isBuiltin && templateType === 'minutes')
  return minutes?.id ?? MINUTES_TEMPLATE
}

function buildNotesEnhancePrompt(notes: string): Instruction {
  const en = `Write the minutes of a meeting in Markdown from its transcript and these notes of the user: a summary, the decisions, and the to-dos as "- [ ] who does what". Behind each decision and to-do stands its [MM:SS] from the transcript. Write only what was said or noted.\n\nNotes:\n${notes.trim()}`
  const ko = [
    '당신은 회의록 작성 비서입니다. 사용자가 회의 중 직접 적은 메모의 맥락을 살려,',
    '함께 제공되는 회의 전사록과 참석자 메모를 근거로 핵심 요약, 결정 사항, 실행 과제를 체계적으로 확장 정리하세요.',
    '',
    '규칙:',
    '- 전사록에 없는 내용을 지어내지 마세요',
    '- Markdown 으로 작성하세요',
    '- 실행 과제는 "- [ ] 할 일" 체크리스트 형식으로 쓰세요',
    '- 결정 사항과 실행 과제 끝에 그 말이 나온 전사록의 [MM:SS]를 붙이세요',
    '',
    '[사용자 메모]',
    notes.trim(),
  ].join('\n')
  return { ko, en }
}

interface NotesEnhancement {
  sessionId: string
  notes: string
  templates: readonly MeetingDocTemplate[]
  title: string
  locale: string
}

export function buildNotesEnhanceRequest(enhancement: NotesEnhancement): DocumentRequest | null {
  const { sessionId, notes, templates, title, locale } = enhancement
  if (!notes.trim()) return null
  return {
    sessionId,
    templateId: pickNotesEnhanceTemplateId(templates),
    customPrompt: answeredIn(locale, buildNotesEnhancePrompt(notes)),
    customTitle: title,
  }
}
