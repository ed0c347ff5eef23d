import { setTimeout as pause } from 'node:timers/promises'
import { app } from 'electron'
import { callsOf } from '../../../../desktop-stand-in/steering.ts'
import { getCurrentUserId, getDatabase, LOCAL_USER_ID, openForUser, openLocal } from '../../data/database.ts'
import { connectSyncQueue } from '../../data/sync-queue.ts'
import { getDictationTemplateService } from '../../dictation-templates/dictation-template-service.ts'
import { getCustomInstructionService } from '../../instructions/custom-instruction-service.ts'
import { finishDocumentRemovals } from '../../knowledge/chunk-store.ts'
import { getMeetingDocTemplateService } from '../../meetings/model-work/meeting-doc-template-service.ts'
import { configGet, initConfigService } from '../../settings/config-service.ts'
import { getCloudSyncService } from '../cloud-sync-service.ts'
import { outboxCounts } from '../outbox.ts'
import { SETTINGS_ROW_ID } from '../settings-sync.ts'
import { moveClock } from './clock.ts'
import { type Edit, notedEdits } from './journal.ts'
import { meetings, nameRunningMeeting, say } from './spoken-meetings.ts'
import { actAtRandom, editNewestEntry } from './user-actions.ts'

/** One copy of the program without its windows, in a process of its own. */

export interface CopySetup {
  dataFolder: string
  /** How wrong the computer's clock is. */
  clockOffset: number
}

export interface CopyState {
  rows: Record<string, string[]>
  waiting: number
  edits: Edit[]
}

const { dataFolder, clockOffset } = JSON.parse(process.argv[2] ?? '') as CopySetup
moveClock(clockOffset)
app.setPath('userData', dataFolder)
await initConfigService()
const account = getCloudSyncService()
connectSyncQueue({
  pushOne: (entity, id, changed) => account.pushOne(entity, id, changed),
  pushDelete: (entity, id) => account.pushDelete(entity, id),
})
const storedUserId = account.peekStoredAccountUserId()
if (storedUserId) openForUser(storedUserId)
else openLocal()
finishDocumentRemovals()
getCustomInstructionService().initialize()
getDictationTemplateService()
getMeetingDocTemplateService()
const endings: string[] = []
account.on('sync-error', ({ error, reason }) => {
  if (/expired|disconnected|database/.test(reason.key)) endings.push(error)
})
await account.init()
meetings.recoverInterruptedSessions()

const COMMANDS = {
  act: actAtRandom,
  editNewest: editNewestEntry,
  moveClock,
  /** As the browser does it. */
  async signIn(): Promise<boolean> {
    if (getCurrentUserId() !== LOCAL_USER_ID) return true
    try {
      await account.startSignIn('google')
      const [address] = callsOf('shell.openExternal').at(-1) as [string]
      const page = await fetch(address, { redirect: 'manual' })
      await account.handleAuthCallback(new URL(page.headers.get('location') ?? '').searchParams.get('code') ?? '')
      return true
    } catch {
      return false
    }
  },
  signOut: () => account.signOut(),
  /** As someone who is impatient does it. */
  async syncNow(): Promise<void> {
    await account.pushAll().catch(() => {})
    await account.pullAll().catch(() => {})
  },
  async startMeeting(): Promise<string> {
    return (await meetings.startRecording()).sessionId
  },
  say,
  nameMeeting: nameRunningMeeting,
  stopMeeting: () => meetings.stopRecording(),
  meeting: (id: string) =>
    getDatabase()
      .$client.prepare('SELECT status || raw_transcript FROM meeting_sessions WHERE id = ?')
      .pluck()
      .get(id) as string | undefined,
  /** At once, between two statements of its own. */
  die() {
    process.kill(process.pid, 'SIGKILL')
  },
  async state(): Promise<CopyState> {
    while (account.getState().syncing) await pause(100)
    const { pending, parked } = outboxCounts()
    const { $client } = getDatabase()
    const texts = (columns: string, table: string) =>
      $client.prepare(`SELECT concat_ws(' ', ${columns}) FROM ${table} ORDER BY 1`).pluck().all() as string[]
    const own = <Item extends { id: string; isBuiltin: boolean }>(items: readonly Item[], field: keyof Item) =>
      items
        .filter(({ isBuiltin }) => !isBuiltin)
        .map((item) => `${item.id} ${item[field]}`)
        .sort()
    const instructions = getCustomInstructionService()
    const templates = [...getMeetingDocTemplateService().getAll(), ...getDictationTemplateService().getAll()]
    return {
      waiting: pending + parked,
      edits: notedEdits(),
      rows: {
        account: [String(account.isAuthenticated()), ...endings],
        history: texts('id, original_text', 'history'),
        'history.title': texts('id, title', 'history'),
        'history.is_favorite': texts('id, is_favorite', 'history'),
        memo_tags: texts('history_id, tag', 'memo_tags'),
        dictionary: texts('id, word, pronunciation', 'dictionary'),
        meetings: texts('id, title', 'meeting_sessions'),
        'meetings.edited_transcript': texts('id, edited_transcript', 'meeting_sessions'),
        transcripts: texts('id, coalesce(edited_transcript, raw_transcript)', 'meeting_sessions'),
        meeting_memos: texts('id, session_id, content', 'meeting_memos'),
        meeting_documents: texts('id, session_id, content', 'meeting_documents'),
        knowledge_documents: texts('id, file_name', 'rag_documents'),
        knowledge_chunks: texts('document_id, chunk_index, content', 'rag_chunks'),
        user_templates: own(templates, 'name'),
        'user_templates.system_prompt': own(getMeetingDocTemplateService().getAll(), 'systemPrompt'),
        custom_instructions: own(instructions.getAll(), 'name'),
        'custom_instructions.prompt': own(instructions.getAll(), 'prompt'),
        builtin_instructions: [`builtin-formal ${instructions.getById('builtin-formal')?.prompt}`],
        user_settings: [`${SETTINGS_ROW_ID} ${configGet('theme')}`, `active ${configGet('activeInstructionId')}`],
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
