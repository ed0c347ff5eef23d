import { randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { app } from 'electron'
import { recordingPath } from '../../audio/recording-store.ts'
import { getCurrentUserId, getDatabase, LOCAL_USER_ID } from '../../data/database.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { dictionary, history, meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import { getDictationTemplateService } from '../../dictation-templates/dictation-template-service.ts'
import { getDictionaryService } from '../../dictionary/dictionary-service.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import { getRAGService } from '../../knowledge/rag-service.ts'
import { meetingAudioFilePathSync } from '../../meetings/meeting-audio.ts'
import { deleteDocument, updateDocument, updateTitle, updateTranscript } from '../../meetings/meeting-records.ts'
import { deleteSession } from '../../meetings/meeting-removal.ts'
import { getMeetingDocTemplateService } from '../../meetings/model-work/meeting-doc-template-service.ts'
import { generateDocument } from '../../meetings/model-work/meeting-documents.ts'
import type { MeetingModel } from '../../meetings/model-work/transcript-condenser.ts'
import { getHistoryService } from '../../records/history-service.ts'
import { getMemoService } from '../../records/memo-service.ts'
import { configSet } from '../../settings/config-service.ts'
import { SETTINGS_ROW_ID } from '../settings-sync.ts'
import { note } from './journal.ts'

const WORDS = ['alpha', 'Beta', 'beta', 'gamma', 'ALPHA', 'delta*', 'delta_x']
const TAGS = ['work', 'home', 'late']
const THEMES = ['auto', 'light', 'dark']
const PRESET = 'builtin-formal'

type Pick = <Item>(items: readonly Item[]) => Item | undefined
type Action = (pick: Pick, text: string) => void

function record(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `RIFF ${text}`)
  return path
}

const addEntry: Action = (_pick, text) => {
  const id = getHistoryService().create({ originalText: text, duration: 1 }).id
  note('history', id, text)
}
const dictateEntry: Action = (_pick, text) => {
  const audioLocalPath = record(recordingPath(randomUUID()), text)
  const { id } = getHistoryService().create({ originalText: text, duration: 1, audioLocalPath })
  note('history', id, text)
  note('history_audio', id, text)
}
const editEntry: Action = (pick, text) => {
  const entry = pick(getDatabase().select().from(history).all())
  if (!entry) return
  getHistoryService().update({ id: entry.id, originalText: text })
  note('history', entry.id, text)
}
const nameEntry: Action = (pick, text) => {
  const entry = pick(getDatabase().select().from(history).all())
  if (!entry) return
  getHistoryService().update({ id: entry.id, title: text })
  note('history.title', entry.id, text)
}
const starEntry: Action = (pick) => {
  const entry = pick(getDatabase().select().from(history).all())
  if (!entry) return
  getHistoryService().setFavorite(entry.id, !entry.isFavorite)
  note('history.is_favorite', entry.id, String(Number(!entry.isFavorite)))
}
const deleteEntry: Action = (pick) => {
  const entry = pick(getDatabase().select().from(history).all())
  if (!entry) return
  getHistoryService().delete(entry.id)
  note('history', entry.id, null)
}
const tagEntry: Action = (pick) => {
  const entry = pick(getDatabase().select().from(history).all())
  const tag = pick(TAGS)
  if (!entry || !tag) return
  const has = getMemoService()
    .getTagsForEntry(entry.id)
    .some((known) => known.tag === tag)
  if (has) getMemoService().removeTag(entry.id, tag)
  else getMemoService().addTag(entry.id, tag)
}
const isFree = (word: string) =>
  !getDatabase()
    .select()
    .from(dictionary)
    .all()
    .some((term) => term.word.toLowerCase() === word.toLowerCase())
const addTerm: Action = (pick) => {
  const word = pick(WORDS) ?? ''
  if (isFree(word)) getDictionaryService().add({ word })
}
const renameTerm: Action = (pick, text) => {
  const term = pick(getDatabase().select().from(dictionary).all())
  if (term) getDictionaryService().update({ id: term.id, word: text })
}
const pronounceTerm: Action = (pick, text) => {
  const term = pick(getDatabase().select().from(dictionary).all())
  if (term) getDictionaryService().update({ id: term.id, pronunciation: text })
}
const deleteTerm: Action = (pick) => {
  const term = pick(getDatabase().select().from(dictionary).all())
  if (term) getDictionaryService().delete(term.id)
}
const addMeeting: Action = (_pick, text) => {
  const id = randomUUID()
  const times = { startedAt: Date.now(), createdAt: Date.now(), updatedAt: Date.now() }
  record(meetingAudioFilePathSync(id), text)
  getDatabase()
    .insert(meetingSessions)
    .values({ id, title: text, status: 'completed', rawTranscript: `[00:01] ${text}`, ...times })
    .run()
  syncQueue.pushOne('meetings', id, [])
  syncQueue.pushOne('meeting_audio', id)
  note('meetings', id, text)
  note('meeting_audio', id, text)
}
const addMemo: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  const id = randomUUID()
  getDatabase()
    .insert(meetingMemos)
    .values({ id, sessionId: meeting.id, content: text, timestampMs: 0, createdAt: Date.now() })
    .run()
  syncQueue.pushOne('meeting_memos', id, [])
}
const renameMeeting: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  updateTitle(meeting.id, text)
  note('meetings', meeting.id, text)
}
const correctMeeting: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  updateTranscript(meeting.id, `[00:01] ${text}`)
  note('meetings.edited_transcript', meeting.id, `[00:01] ${text}`)
}
const deleteMeeting: Action = (pick) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  deleteSession(meeting.id)
  note('meetings', meeting.id, null)
}
const writeDocument: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  const model = { generate: async () => ({ text }) } as unknown as MeetingModel
  // The meeting may go while the document is written.
  if (meeting) generateDocument({ sessionId: meeting.id, templateId: 'builtin-minutes' }, model).catch(() => {})
}
const editDocument: Action = (pick, text) => {
  const document = pick(getDatabase().select().from(meetingDocuments).all())
  if (document) updateDocument(document.id, text)
}
const removeDocument: Action = (pick) => {
  const document = pick(getDatabase().select().from(meetingDocuments).all())
  if (document) deleteDocument(document.id)
}
const addKnowledge: Action = (_pick, text) => {
  const path = join(app.getPath('userData'), `${text}.txt`)
  writeFileSync(path, `What ${text} says is known. `.repeat(1 + (text.length % 40)))
  getRAGService()
    .addDocument(path)
    .catch((thrown) => console.error(thrown))
}
const changeKnowledge: Action = (pick, text) => {
  const document = pick(getRAGService().getDocuments())
  if (!document?.filePath) return
  writeFileSync(document.filePath, `Now it says ${text} instead. `.repeat(1 + (text.length % 40)))
  getRAGService()
    .reindex(document.id)
    .catch(() => {})
}
const removeKnowledge: Action = (pick) => {
  const document = pick(getRAGService().getDocuments())
  if (document) void getRAGService().removeDocument(document.id)
}
const addDocumentTemplate: Action = (_pick, text) => {
  const { id } = getMeetingDocTemplateService().create({ name: text, description: '', systemPrompt: text })
  note('user_templates', id, text)
}
const addDictationTemplate: Action = (_pick, text) => {
  const { id } = getDictationTemplateService().create({ name: text, description: '', fields: [], outputFormat: text })
  note('user_templates', id, text)
}
const addInstruction: Action = (_pick, text) => {
  const { id } = getCustomInstructionService().create({ name: text, description: '', prompt: text })
  note('custom_instructions', id, text)
}
const ownInstruction = (pick: Pick) =>
  pick(
    getCustomInstructionService()
      .getAll()
      .filter(({ isBuiltin }) => !isBuiltin),
  )
const editInstruction: Action = (pick, text) => {
  const own = ownInstruction(pick)
  if (!own) return
  getCustomInstructionService().update(own.id, { name: text })
  note('custom_instructions', own.id, text)
}
const rewriteInstruction: Action = (pick, text) => {
  const own = ownInstruction(pick)
  if (!own) return
  getCustomInstructionService().update(own.id, { prompt: text })
  note('custom_instructions.prompt', own.id, text)
}
const ownTemplate = (pick: Pick) =>
  pick(
    getMeetingDocTemplateService()
      .getAll()
      .filter(({ isBuiltin }) => !isBuiltin),
  )
const renameTemplate: Action = (pick, text) => {
  const own = ownTemplate(pick)
  if (!own) return
  getMeetingDocTemplateService().update({ id: own.id, name: text })
  note('user_templates', own.id, text)
}
const rewriteTemplate: Action = (pick, text) => {
  const own = ownTemplate(pick)
  if (!own) return
  getMeetingDocTemplateService().update({ id: own.id, systemPrompt: text })
  note('user_templates.system_prompt', own.id, text)
}
const chooseInstruction: Action = (pick) => {
  const own = ownInstruction(pick)
  if (own) configSet('activeInstructionId', own.id)
}
const editPreset: Action = (_pick, text) => {
  getCustomInstructionService().update(PRESET, { prompt: text })
  note('builtin_instructions', PRESET, text)
}
const chooseTheme: Action = (pick) => {
  const theme = pick(THEMES) ?? 'auto'
  configSet('theme', theme)
  note('user_settings', SETTINGS_ROW_ID, theme)
}

/** These join the account also when they are made while it is signed out. */
const RECORDS = [addEntry, dictateEntry, addTerm, addMeeting, addMemo]
const OWN_FORMS = [addInstruction, addDocumentTemplate, addDictationTemplate]
const ENTRY_CHANGES = [editEntry, nameEntry, starEntry]
const CHANGES = [
  ...ENTRY_CHANGES,
  renameMeeting,
  correctMeeting,
  editInstruction,
  rewriteInstruction,
  renameTemplate,
  rewriteTemplate,
  pronounceTerm,
  tagEntry,
  renameTerm,
  editDocument,
  changeKnowledge,
]
const DELETIONS = [deleteEntry, deleteMeeting, deleteTerm, removeDocument, removeKnowledge]
const CHOICES = [editPreset, chooseTheme, chooseInstruction]
/** What is written again while it is being sent finds more faults than what is new. */
const ACTIONS = [
  ...RECORDS,
  ...OWN_FORMS,
  writeDocument,
  addKnowledge,
  ...CHANGES,
  ...CHANGES,
  ...DELETIONS,
  ...CHOICES,
]

/** Does one thing that a user may do, chosen by three numbers from 0 to 1. */
export function actAtRandom([kind = 0, which = 0, what = 0]: number[], text: string): void {
  const at = <Item>(items: readonly Item[], chance: number) =>
    items[Math.min(items.length - 1, Math.floor(chance * items.length))]
  const actions = getCurrentUserId() === LOCAL_USER_ID ? RECORDS : ACTIONS
  // The newest rows are the likeliest.
  const next = [1 - which ** 3, what].values()
  at(actions, kind)?.((items) => at(items, next.next().value ?? 0), text)
}

/** While the newest entry is being sent, or changed by other copies: which of its fields, the number says. */
export function editNewestEntry(text: string, field = 0): void {
  if (getCurrentUserId() === LOCAL_USER_ID) return
  ENTRY_CHANGES[field % ENTRY_CHANGES.length]?.((items) => items.at(-1), text)
}
