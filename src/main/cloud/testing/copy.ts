import { randomUUID } from 'node:crypto'
import { parentPort, workerData } from 'node:worker_threads'
import { createClient } from '@supabase/supabase-js'
import { eq } from 'drizzle-orm'
import { app } from 'electron'
import type { SyncEntity } from '../../../shared/cloud/cloud-account.ts'
import { getDatabase, openForUser } from '../../data/database.ts'
import { connectSyncQueue, syncQueue } from '../../data/sync-queue.ts'
import { dictionary, history, meetingMemos, meetingSessions } from '../../data/tables.ts'
import { getDictionaryService } from '../../dictionary/dictionary-service.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import { getHistoryService } from '../../records/history-service.ts'
import { getMemoService } from '../../records/memo-service.ts'
import { initInMemoryConfig } from '../../settings/config-service.ts'
import { enqueueChange, outboxCounts } from '../outbox.ts'
import { SyncEngine } from '../sync-engine.ts'
import { createSupabaseSyncRemote } from '../sync-remote.ts'

/** One copy of the program without its windows, in a thread of its own. */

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
}

const { dataFolder, url, userId, accessToken } = workerData as CopySetup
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
const engine = new SyncEngine({ remote: createSupabaseSyncRemote(client), userId, now })

const WORDS = ['alpha', 'Beta', 'beta', 'gamma', 'ALPHA', 'delta*', 'delta_x']
const TAGS = ['work', 'home', 'late']

/** Each action takes numbers from 0 to 1 in place of chance. */
const ACTIONS: ((pick: <Item>(items: readonly Item[]) => Item | undefined, text: string) => Edit[])[] = [
  function addEntry(_pick, text) {
    const id = getHistoryService().create({ originalText: text, duration: 1 }).id
    return [{ entity: 'history', id, text }]
  },
  function editEntry(pick, text) {
    const entry = pick(getDatabase().select().from(history).all())
    if (!entry) return []
    getHistoryService().update({ id: entry.id, originalText: text })
    return [{ entity: 'history', id: entry.id, text }]
  },
  function deleteEntry(pick) {
    const entry = pick(getDatabase().select().from(history).all())
    if (!entry) return []
    getHistoryService().delete(entry.id)
    return [{ entity: 'history', id: entry.id, text: null }]
  },
  function tagEntry(pick) {
    const entry = pick(getDatabase().select().from(history).all())
    const tag = pick(TAGS)
    if (!entry || !tag) return []
    const has = getMemoService()
      .getTagsForEntry(entry.id)
      .some((known) => known.tag === tag)
    if (has) getMemoService().removeTag(entry.id, tag)
    else getMemoService().addTag(entry.id, tag)
    return []
  },
  function addTerm(pick) {
    const word = pick(WORDS) ?? ''
    const terms = getDatabase().select().from(dictionary).all()
    const isKnown = terms.some((term) => term.word.toLowerCase() === word.toLowerCase())
    if (!isKnown) getDictionaryService().add({ word })
    return []
  },
  function renameTerm(pick, text) {
    const term = pick(getDatabase().select().from(dictionary).all())
    if (term) getDictionaryService().update({ id: term.id, word: text })
    return []
  },
  function deleteTerm(pick) {
    const term = pick(getDatabase().select().from(dictionary).all())
    if (term) getDictionaryService().delete(term.id)
    return []
  },
  function addMeeting(_pick, text) {
    const id = randomUUID()
    const times = { startedAt: now(), createdAt: now(), updatedAt: now() }
    getDatabase()
      .insert(meetingSessions)
      .values({ id, title: text, status: 'completed', rawTranscript: `[00:01] ${text}`, ...times })
      .run()
    syncQueue.pushOne('meetings', id)
    return [{ entity: 'meetings', id, text }]
  },
  function addMemo(pick, text) {
    const meeting = pick(getDatabase().select().from(meetingSessions).all())
    if (!meeting) return []
    const id = randomUUID()
    getDatabase()
      .insert(meetingMemos)
      .values({ id, sessionId: meeting.id, content: text, timestampMs: 0, createdAt: now() })
      .run()
    syncQueue.pushOne('meeting_memos', id)
    return []
  },
  function renameMeeting(pick, text) {
    const meeting = pick(getDatabase().select().from(meetingSessions).all())
    if (!meeting) return []
    const changes = { title: text, updatedAt: now() }
    getDatabase().update(meetingSessions).set(changes).where(eq(meetingSessions.id, meeting.id)).run()
    syncQueue.pushOne('meetings', meeting.id)
    return [{ entity: 'meetings', id: meeting.id, text }]
  },
  function deleteMeeting(pick) {
    const meeting = pick(getDatabase().select().from(meetingSessions).all())
    if (!meeting) return []
    getDatabase().delete(meetingMemos).where(eq(meetingMemos.sessionId, meeting.id)).run()
    getDatabase().delete(meetingSessions).where(eq(meetingSessions.id, meeting.id)).run()
    syncQueue.pushDelete('meetings', meeting.id)
    return [{ entity: 'meetings', id: meeting.id, text: null }]
  },
  function addInstruction(_pick, text) {
    const { id } = getCustomInstructionService().create({ name: text, description: '', prompt: text })
    return [{ entity: 'custom_instructions', id, text }]
  },
  function editInstruction(pick, text) {
    const own = pick(
      getCustomInstructionService()
        .getAll()
        .filter(({ isBuiltin }) => !isBuiltin),
    )
    if (!own) return []
    getCustomInstructionService().update(own.id, { name: text })
    return [{ entity: 'custom_instructions', id: own.id, text }]
  },
]

const COMMANDS = {
  act(chances: number[], text: string): Edit[] {
    let next = 0
    const pick = <Item>(items: readonly Item[]) => items[Math.floor((chances[next++] ?? 0) * items.length)]
    return pick(ACTIONS)?.(pick, text) ?? []
  },
  sync: (kind: 'runFullSync' | 'flush' | 'pull') => engine[kind](),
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
      rows: {
        history: texts('id, original_text', 'history'),
        memo_tags: texts('history_id, tag', 'memo_tags'),
        dictionary: texts('id, word', 'dictionary'),
        meetings: texts('id, title', 'meeting_sessions'),
        meeting_memos: texts('id, session_id, content', 'meeting_memos'),
        custom_instructions: instructions
          .filter(({ isBuiltin }) => !isBuiltin)
          .map(({ id, name }) => `${id} ${name}`)
          .sort(),
      },
    }
  },
}

export type Commands = typeof COMMANDS

parentPort?.on(
  'message',
  async ({ number, name, values }: { number: number; name: keyof Commands; values: never[] }) => {
    try {
      const command = COMMANDS[name] as (...values: never[]) => unknown
      parentPort?.postMessage({ number, answer: await command(...values) })
    } catch (thrown) {
      parentPort?.postMessage({ number, error: thrown instanceof Error ? thrown.stack : String(thrown) })
    }
  },
)
parentPort?.postMessage({ number: 0 })
