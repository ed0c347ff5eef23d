import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createClient } from '@supabase/supabase-js'
import { app } from 'electron'
import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import { getDatabase, openForUser } from '../../data/database.ts'
import { connectSyncQueue, syncQueue } from '../../data/sync-queue.ts'
import { dictionary, history, meetingDocuments, meetingMemos, meetingSessions } from '../../data/tables.ts'
import { getDictionaryService } from '../../dictionary/dictionary-service.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import { getRAGService } from '../../knowledge/rag-service.ts'
import { deleteSession } from '../../meetings/meeting-deletion.ts'
import { getMeetingDocTemplateService } from '../../meetings/meeting-doc-template-service.ts'
import { generateDocument } from '../../meetings/meeting-documents.ts'
import { deleteDocument, updateDocument, updateTitle } from '../../meetings/meeting-records.ts'
import type { MeetingModel } from '../../meetings/transcript-condenser.ts'
import { getHistoryService } from '../../records/history-service.ts'
import { getMemoService } from '../../records/memo-service.ts'
import { initInMemoryConfig } from '../../settings/config-service.ts'
import { enqueueChange, outboxCounts } from '../outbox.ts'
import { SyncEngine } from '../sync-engine.ts'
import { createSupabaseSyncRemote } from '../sync-remote.ts'

/** One copy of the program without its windows, in a process of its own. */

export interface CopySetup {
  dataFolder: string
  url: string
  userId: string
  accessToken: string
}

/** What the user did to a row: the text that it got, or null for its end. */
export interface Edit {
  entity: SyncEntity
  id: string
  text: string | null
}

export interface CopyState {
  rows: Record<string, string[]>
  waiting: number
  edits: Edit[]
}

const { dataFolder, url, userId, accessToken } = JSON.parse(process.argv[2] ?? '') as CopySetup
let clockOffset = 0
const now = () => Date.now() + clockOffset

app.setPath('userData', dataFolder)
initInMemoryConfig()
openForUser(userId)
getCustomInstructionService().initialize()
connectSyncQueue({
  pushOne: (entity, id) => enqueueChange(entity, id, 'upsert', now()),
  pushDelete: (entity, id) => enqueueChange(entity, id, 'delete', now()),
})
const client = createClient(url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
const remote = createSupabaseSyncRemote(client)
const engine = new SyncEngine({
  userId,
  now,
  remote: {
    ...remote,
    async upsert(table, rows, onConflict) {
      const sent = remote.upsert(table, rows, onConflict)
      if (isBusy && rows.length % 2 === 1) rewriteInFlight(table, String(rows.at(-1)?.id))
      await sent
    },
  },
})

/** What the user did, in its order. */
const edits: Edit[] = []
/** Whether the user goes on writing what is just being sent. */
let isBusy = true

function rewriteInFlight(table: string, id: string): void {
  const text = `again${edits.length}`
  if (table === 'history' && getHistoryService().update({ id, originalText: text })) note('history', id, text)
  if (table === 'custom_instructions' && getCustomInstructionService().update(id, { name: text })) {
    note('custom_instructions', id, text)
  }
}

function note(entity: SyncEntity, id: string, text: string | null): void {
  edits.push({ entity, id, text })
}

const WORDS = ['alpha', 'Beta', 'beta', 'gamma', 'ALPHA', 'delta*', 'delta_x']
const TAGS = ['work', 'home', 'late']

type Pick = <Item>(items: readonly Item[]) => Item | undefined
type Action = (pick: Pick, text: string) => void

const addEntry: Action = (_pick, text) => {
  const id = getHistoryService().create({ originalText: text, duration: 1 }).id
  note('history', id, text)
}
const editEntry: Action = (pick, text) => {
  const entry = pick(getDatabase().select().from(history).all())
  if (!entry) return
  getHistoryService().update({ id: entry.id, originalText: text })
  note('history', entry.id, text)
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
  const word = pick([...WORDS, text, text]) ?? ''
  if (term && isFree(word)) getDictionaryService().update({ id: term.id, word })
}
const deleteTerm: Action = (pick) => {
  const term = pick(getDatabase().select().from(dictionary).all())
  if (term) getDictionaryService().delete(term.id)
}
const addMeeting: Action = (_pick, text) => {
  const id = randomUUID()
  const times = { startedAt: now(), createdAt: now(), updatedAt: now() }
  getDatabase()
    .insert(meetingSessions)
    .values({ id, title: text, status: 'completed', rawTranscript: `[00:01] ${text}`, ...times })
    .run()
  syncQueue.pushOne('meetings', id)
  note('meetings', id, text)
}
const addMemo: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  const id = randomUUID()
  getDatabase()
    .insert(meetingMemos)
    .values({ id, sessionId: meeting.id, content: text, timestampMs: 0, createdAt: now() })
    .run()
  syncQueue.pushOne('meeting_memos', id)
}
const renameMeeting: Action = (pick, text) => {
  const meeting = pick(getDatabase().select().from(meetingSessions).all())
  if (!meeting) return
  updateTitle(meeting.id, text)
  note('meetings', meeting.id, text)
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
  const path = join(dataFolder, `${text}.txt`)
  writeFileSync(path, `What ${text} says is known. `.repeat(1 + (edits.length % 40)))
  getRAGService()
    .addDocument(path)
    .catch((thrown) => console.error(thrown))
}
const changeKnowledge: Action = (pick, text) => {
  const document = pick(getRAGService().getDocuments())
  if (!document?.filePath) return
  writeFileSync(document.filePath, `Now it says ${text} instead. `.repeat(1 + (edits.length % 40)))
  getRAGService()
    .reindex(document.id)
    .catch(() => {})
}
const removeKnowledge: Action = (pick) => {
  const document = pick(getRAGService().getDocuments())
  if (document) void getRAGService().removeDocument(document.id)
}
const addTemplate: Action = (_pick, text) => {
  getMeetingDocTemplateService().create({ name: text, description: '', systemPrompt: text })
}
const addInstruction: Action = (_pick, text) => {
  const { id } = getCustomInstructionService().create({ name: text, description: '', prompt: text })
  note('custom_instructions', id, text)
}
const editInstruction: Action = (pick, text) => {
  const own = pick(
    getCustomInstructionService()
      .getAll()
      .filter(({ isBuiltin }) => !isBuiltin),
  )
  if (!own) return
  getCustomInstructionService().update(own.id, { name: text })
  note('custom_instructions', own.id, text)
}

const ADDITIONS = [addEntry, addTerm, addMeeting, addMemo, addInstruction, writeDocument, addKnowledge, addTemplate]
const CHANGES = [
  editEntry,
  editEntry,
  renameMeeting,
  editInstruction,
  tagEntry,
  renameTerm,
  editDocument,
  changeKnowledge,
]
const DELETIONS = [deleteEntry, deleteMeeting, deleteTerm, removeDocument, removeKnowledge]
/** What is written again while it is being sent finds more faults than what is new. */
const ACTIONS = [...ADDITIONS, ...CHANGES, ...CHANGES, ...DELETIONS]

const COMMANDS = {
  act(chances: number[], text: string): void {
    const [kind = 0, which = 0, what = 0] = chances
    const at = <Item>(items: readonly Item[], chance: number) => items[Math.floor(chance * items.length)]
    // The newest rows are the likeliest.
    const next = [1 - which ** 3, what].values()
    at(ACTIONS, kind)?.((items) => at(items, next.next().value ?? 0), text)
  },
  sync: (kind: 'runFullSync' | 'flush' | 'pull') => engine[kind](),
  rest() {
    isBusy = false
  },
  advance(milliseconds: number) {
    clockOffset += milliseconds
  },
  state(): CopyState {
    const { pending, parked } = outboxCounts()
    const { $client } = getDatabase()
    const texts = (columns: string, table: string) =>
      $client.prepare(`SELECT concat_ws(' ', ${columns}) FROM ${table} ORDER BY 1`).pluck().all() as string[]
    const instructions = getCustomInstructionService().getAll()
    return {
      waiting: pending + parked,
      edits,
      rows: {
        history: texts('id, original_text', 'history'),
        memo_tags: texts('history_id, tag', 'memo_tags'),
        dictionary: texts('id, word', 'dictionary'),
        meetings: texts('id, title', 'meeting_sessions'),
        meeting_memos: texts('id, session_id, content', 'meeting_memos'),
        meeting_documents: texts('id, session_id, content', 'meeting_documents'),
        knowledge_documents: texts('id, file_name', 'rag_documents'),
        knowledge_chunks: texts('document_id, chunk_index, content', 'rag_chunks'),
        user_templates: getMeetingDocTemplateService()
          .getAll()
          .map(({ id, name }) => `${id} ${name}`)
          .sort(),
        custom_instructions: instructions
          .filter(({ isBuiltin }) => !isBuiltin)
          .map(({ id, name }) => `${id} ${name}`)
          .sort(),
      },
    }
  },
}

export type Commands = typeof COMMANDS

interface Order {
  number: number
  name: keyof Commands
  values: never[]
}

export interface CopyAnswer {
  number: number
  answer?: unknown
  error?: string
}

const reply = (answer: CopyAnswer) => process.send?.(answer)

process.on('message', async ({ number, name, values }: Order) => {
  try {
    const command = COMMANDS[name] as (...values: never[]) => unknown
    reply({ number, answer: await command(...values) })
  } catch (thrown) {
    reply({ number, error: (thrown instanceof Error && thrown.stack) || String(thrown) })
  }
})
process.once('disconnect', () => process.exit())
reply({ number: 0 })
