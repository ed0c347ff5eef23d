import { randomUUID } from 'node:crypto'
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { eq } from 'drizzle-orm'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Backend, startBackend } from '../../../outside/cloud/backend.ts'
import { getDatabase, openForUser } from '../data/database.ts'
import { connectSyncQueue } from '../data/sync-queue.ts'
import { dictionary, history, meetingMemos, meetingSessions, ragChunks, ragDocuments } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getDictationTemplateService } from '../dictation-templates/dictation-template-service.ts'
import { getDictionaryService } from '../dictionary/dictionary-service.ts'
import { getCustomInstructionService } from '../instructions/custom-instruction-service.ts'
import { syncStateRecordingLedger } from '../meetings/local-recording-ledger.ts'
import { getMeetingDocTemplateService } from '../meetings/meeting-doc-template-service.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getMemoService } from '../records/memo-service.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { historyAdapter, historyToRemote } from './adapters/history-adapter.ts'
import { readRows } from './adapters/local-rows.ts'
import { checkInDesktopDevice, type DeviceInfo, isDeviceRevoked } from './device-registration.ts'
import { enqueueChange, outboxCounts } from './outbox.ts'
import { SyncEngine } from './sync-engine.ts'
import { createSupabaseSyncRemote } from './sync-remote.ts'

const DAY = 86_400_000

const folder = dataFolderPerTest()
let backend: Backend
let client: SupabaseClient
let engine: SyncEngine
let userId: string
let clockOffset: number

beforeAll(async () => {
  backend = await startBackend()
})
afterAll(() => backend.stop())

beforeEach(async () => {
  backend.fault = undefined
  backend.rowCap = Number.POSITIVE_INFINITY
  await backend.database.query('truncate auth.users, sync_tombstones cascade')
  const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
  userId = user.id
  clockOffset = 0
  initInMemoryConfig()
  openForUser(userId)
  getCustomInstructionService().initialize()
  connectSyncQueue({
    pushOne: (entity, id) => enqueueChange(entity, id, 'upsert'),
    pushDelete: (entity, id) => enqueueChange(entity, id, 'delete'),
  })
  client = createClient(backend.url, 'key', { accessToken: async () => accessToken, db: { retry: false } })
  const now = () => Date.now() + clockOffset
  engine = new SyncEngine({ remote: createSupabaseSyncRemote(client), userId, now })
  await engine.runFullSync()
})

/** What another device does. */
const elsewhere = (sql: string) => backend.database.query(sql)
const addEntry = (originalText: string) => getHistoryService().create({ originalText, duration: 1 }).id
const entries = () =>
  getDatabase()
    .select()
    .from(history)
    .all()
    .map(({ originalText }) => originalText)
const words = () =>
  getDatabase()
    .select()
    .from(dictionary)
    .all()
    .map(({ word }) => word)
    .sort()

test('a deletion elsewhere beats an unsent edit, but not a row that was written again since', async () => {
  const [gone, restored] = [addEntry('gone'), addEntry('restored')]
  await engine.runFullSync()
  await elsewhere(`create table kept as select * from history where id = '${restored}'`)
  await elsewhere('delete from history')
  await elsewhere('insert into history select * from kept')
  await elsewhere('drop table kept')
  getHistoryService().update({ id: gone, originalText: 'edited' })
  const { deleted, errors } = await engine.flush()
  expect([entries(), deleted, errors]).toEqual([['restored'], 1, []])
  expect(await elsewhere('select original_text from history')).toEqual([{ original_text: 'restored' }])
})

test('a device that was away too long drops what the server no longer has, and keeps what it never sent', async () => {
  addEntry('deleted long ago')
  addEntry('also')
  await engine.runFullSync()
  await elsewhere("delete from history where original_text = 'also'")
  await engine.pull()
  await elsewhere('delete from history')
  await elsewhere('delete from sync_tombstones')
  addEntry('never sent')
  clockOffset = 200 * DAY
  backend.rowCap = 1
  await engine.runFullSync()
  expect(entries()).toEqual(['never sent'])
})

test('one word is one term, whoever added it and whatever happened to it', async () => {
  const remoteTerm = (word: string) =>
    elsewhere(
      `insert into dictionary (id, user_id, word, usage_count) values ('${randomUUID()}', '${userId}', '${word}', 3)`,
    )
  await remoteTerm('api')
  const { id } = getDictionaryService().add({ word: 'API' })
  getDatabase().update(dictionary).set({ usageCount: 7 }).where(eq(dictionary.id, id)).run()
  await engine.flush()
  expect(await elsewhere('select word, usage_count from dictionary')).toEqual([{ word: 'api', usage_count: 7 }])
  expect(words()).toEqual(['api'])

  // Deleted and added anew before anything was sent.
  const [adopted] = getDatabase().select().from(dictionary).all()
  getDictionaryService().delete(adopted?.id ?? '')
  getDictionaryService().add({ word: 'api' })
  await engine.flush()
  await engine.pull()
  expect(words()).toEqual(['api'])

  // Renamed to a word that another device has added: both terms stay what they are there.
  const own = getDictionaryService().add({ word: 'old' })
  await engine.flush()
  await remoteTerm('new')
  getDictionaryService().update({ id: own.id, word: 'New' })
  await engine.runFullSync()
  expect(words()).toEqual(['api', 'new', 'old'])

  // Two terms that swap their words.
  const [one, other] = ['one', 'other'].map((word) => getDictionaryService().add({ word }).id)
  await engine.flush()
  for (const [id = '', word] of [
    [one, 'between'],
    [other, 'one'],
    [one, 'other'],
  ])
    getDictionaryService().update({ id, word })
  await engine.flush()
  expect(
    await elsewhere(`select word from dictionary where id = '${one}' or id = '${other}' order by id = '${one}'`),
  ).toEqual([{ word: 'one' }, { word: 'other' }])
  expect(outboxCounts()).toEqual({ pending: 0, parked: 0 })
})

test('a column that an earlier version read past is read before anything is sent in it', async () => {
  const [edited, untouched] = [addEntry('edited'), addEntry('untouched')]
  await engine.runFullSync()
  await elsewhere("update history set summary_text = 'from another device'")
  await engine.pull()
  // As that version left it: it knew no summaries, and has read all rows.
  getDatabase().update(history).set({ summaryText: null }).run()
  onTestFinished(() => void delete historyAdapter.growth)
  historyAdapter.growth = {
    columns: [['summary_text']],
    toRemote: (id, userId) => historyToRemote(readRows(history, [id])[0] as never, userId),
  }
  getHistoryService().update({ id: edited, originalText: 'edited since' })
  backend.fault = ({ method, path }) => (method === 'GET' && path.endsWith('/history') ? { status: 500 } : undefined)
  expect((await engine.flush()).pushed).toBe(0)
  backend.fault = undefined
  clockOffset = DAY
  await engine.flush()
  const rows = [
    { original_text: 'edited since', summary_text: 'from another device' },
    { original_text: 'untouched', summary_text: 'from another device' },
  ]
  expect(await elsewhere('select original_text, summary_text from history order by 1')).toEqual(rows)
  expect(readRows(history, [edited, untouched]).map(({ summaryText }) => summaryText)).toEqual(
    rows.map(({ summary_text: text }) => text),
  )
})

test('a memo waits for its meeting on both ways, and holds no other up', async () => {
  const memo = (sessionId: string, content: string) => {
    const id = randomUUID()
    getDatabase().insert(meetingMemos).values({ id, sessionId, content, timestampMs: 0, createdAt: 1 }).run()
    enqueueChange('meeting_memos', id, 'upsert')
  }
  const meeting = randomUUID()
  const times = { startedAt: 1, createdAt: 1, updatedAt: 1 }
  getDatabase()
    .insert(meetingSessions)
    .values({ id: meeting, status: 'completed', rawTranscript: '[00:01] one\n[00:04] [Ann] two', ...times })
    .run()
  enqueueChange('meetings', meeting, 'upsert')
  memo(meeting, 'good')
  memo(randomUUID(), 'orphan')
  const { errors } = await engine.flush()
  expect(errors).toHaveLength(1)
  expect(await elsewhere('select content from meeting_memos')).toEqual([{ content: 'good' }])
  expect(await elsewhere('select duration_ms, speaker, text from transcripts order by segment_index')).toEqual([
    { duration_ms: 3000, speaker: null, text: 'one' },
    { duration_ms: null, speaker: 'Ann', text: 'two' },
  ])

  await elsewhere(
    `insert into meetings (id, user_id, status, started_at) values ('${randomUUID()}', '${userId}', 'completed', now())`,
  )
  await elsewhere(`insert into meeting_memos (id, user_id, meeting_id, content)
    select gen_random_uuid(), user_id, id, 'from the phone' from meetings where id <> '${meeting}'`)
  // The meetings can't be read for now, nor what belongs to them.
  backend.fault = ({ path }) => (path.endsWith('/meetings') ? { status: 500 } : undefined)
  expect((await engine.pull()).isUpToDate).toBe(false)
  backend.fault = undefined
  await engine.pull()
  const contents = getDatabase().select().from(meetingMemos).all()
  expect(contents.map(({ content }) => content).sort()).toEqual(['from the phone', 'good', 'orphan'])
})

test('a meeting that is being recorded here outlives its deletion elsewhere', async () => {
  const id = randomUUID()
  getDatabase()
    .insert(meetingSessions)
    .values({ id, status: 'recording', startedAt: 1, createdAt: 1, updatedAt: 1 })
    .run()
  syncStateRecordingLedger.mark(id)
  enqueueChange('meetings', id, 'upsert')
  await engine.flush()
  await elsewhere('delete from meetings')
  await engine.pull()
  syncStateRecordingLedger.clear(id)
  await engine.runFullSync()
  expect(await elsewhere('select id from meetings')).toEqual([{ id }])
  expect(getDatabase().select().from(meetingSessions).all()).toHaveLength(1)
})

test('a recording is sent once, and goes with its entry', async () => {
  mkdirSync(folder.path('recordings'))
  const record = (name: string, bytes: number) => {
    const path = folder.path('recordings', name)
    writeFileSync(path, 'RIFF')
    truncateSync(path, bytes)
    return getHistoryService().create({ originalText: name, duration: 2, audioLocalPath: path }).id
  }
  const id = record('small.WAV', 1000)
  record('too large.wav', 52_428_801)
  await engine.flush()
  await engine.sendRecordings()
  enqueueChange('history_audio', id, 'upsert')
  await engine.sendRecordings()
  expect(await elsewhere('select name from storage.objects')).toEqual([{ name: `${userId}/desktop/history/${id}.wav` }])
  expect(await elsewhere('select size_bytes, duration_ms from audio_files')).toEqual([
    { size_bytes: 1000, duration_ms: 2000 },
  ])
  getHistoryService().delete(id)
  await engine.flush()
  expect(await elsewhere('select name from storage.objects union select storage_key from audio_files')).toEqual([])
})

test('a document of the knowledge base arrives whole or not yet', async () => {
  const id = randomUUID()
  const chunks = Array.from({ length: 450 }, (_, index) => `part ${index}`)
  await elsewhere(`insert into knowledge_documents (id, user_id, title, file_type, chunk_count)
    values ('${id}', '${userId}', 'Manual', 'md', 450)`)
  const add = (from: number, to: number) =>
    elsewhere(
      `insert into knowledge_chunks select '${id}', index, 'part ' || index from generate_series(${from}, ${to}) index`,
    )
  await add(0, 300)
  backend.rowCap = 100
  await engine.pull()
  expect(getDatabase().select().from(ragDocuments).all()).toEqual([])
  await add(301, 449)
  await engine.pull()
  const stored = getDatabase().select().from(ragChunks).orderBy(ragChunks.chunkIndex).all()
  expect(stored.map(({ content }) => content)).toEqual(chunks)
})

test('the active instruction follows as soon as the server knows it', async () => {
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  configSet('activeInstructionId', id)
  enqueueChange('user_settings', 'self', 'upsert')
  // The instruction can't be sent for now.
  backend.fault = ({ path, method }) =>
    method === 'POST' && path.endsWith('/custom_instructions') ? { status: 500 } : undefined
  await engine.flush()
  backend.fault = undefined
  clockOffset = DAY
  await engine.flush()
  await engine.flush()
  expect(await elsewhere('select active_instruction_id as id from user_settings')).toEqual([{ id }])
  await elsewhere('update user_settings set active_instruction_id = null')
  await engine.pull()
  expect(configGet('activeInstructionId')).toBe('')
})

test('a setting that is changed here reverts none that another device changed', async () => {
  configSet('theme', 'light')
  enqueueChange('user_settings', 'self', 'upsert')
  await engine.runFullSync()
  await elsewhere("update user_settings set theme_mode = 'dark', revision = revision + 1")
  configSet('language', 'en')
  enqueueChange('user_settings', 'self', 'upsert')
  await engine.flush()
  expect(await elsewhere('select locale, theme_mode from user_settings')).toEqual([
    { locale: 'en', theme_mode: 'dark' },
  ])
  await engine.pull()
  expect(configGet('theme')).toBe('dark')
})

test('a command that another device deleted is chosen no more', async () => {
  const { id } = getCustomInstructionService().create({ name: 'Poem', description: '', prompt: 'As a poem' })
  await engine.flush()
  configSet('activeInstructionId', `builtin-formal,${id}`)
  await elsewhere('delete from custom_instructions')
  await engine.pull()
  expect(configGet('activeInstructionId')).toBe('builtin-formal')
})

test('a tag that is taken off and put on again survives a first sending that fails', async () => {
  const entry = addEntry('tagged')
  await engine.flush()
  getMemoService().addTag(entry, 'work')
  getMemoService().removeTag(entry, 'work')
  getMemoService().addTag(entry, 'work')
  backend.fault = ({ path }) => (path.includes('memo_tag_v1') ? { status: 500 } : undefined)
  await engine.runFullSync()
  backend.fault = undefined
  clockOffset = DAY
  await engine.runFullSync()
  expect(getMemoService().getAllTags()).toEqual([{ tag: 'work', count: 1 }])
  expect(await elsewhere('select tag from memo_tags')).toEqual([{ tag: 'work' }])
})

test('an account that was deleted elsewhere takes nothing of this computer with it', async () => {
  getMemoService().addTag(addEntry('tagged'), 'work')
  getCustomInstructionService().update('builtin-formal', { prompt: 'Politely' })
  await engine.runFullSync()
  await elsewhere('delete from auth.users')
  await engine.runFullSync()
  clockOffset = 200 * DAY
  await engine.runFullSync()
  expect([entries(), getMemoService().getAllTags()]).toEqual([['tagged'], [{ tag: 'work', count: 1 }]])
  expect(getCustomInstructionService().getById('builtin-formal')?.prompt).toBe('Politely')
})

test('templates and edited presets go to the server and come back as they are there', async () => {
  const fields = [{ id: 'who', name: 'Who', label: 'Who', promptText: 'Who?', required: true, maxDurationSec: 30 }]
  const form = getDictationTemplateService().create({ name: 'Visit', description: '', fields, outputFormat: '{{who}}' })
  getMeetingDocTemplateService().create({ name: 'Protocol', description: '', systemPrompt: 'Briefly' })
  getCustomInstructionService().update('builtin-translate', { prompt: 'Into {{targetLanguage}}, politely' })
  await engine.flush()
  expect(await elsewhere('select name, template_kind as kind from user_templates order by name')).toEqual([
    { name: 'Protocol', kind: 'meeting_document' },
    { name: 'Visit', kind: 'dictation' },
  ])
  expect(await elsewhere('select prompt from custom_instructions')).toEqual([{ prompt: 'Into English, politely' }])
  const { pulled, errors } = await engine.pull()
  expect([pulled, errors]).toEqual([0, []])

  await elsewhere("update user_templates set name = 'Call' where name = 'Visit'")
  await elsewhere("delete from user_templates where name = 'Protocol'")
  await elsewhere('delete from custom_instructions')
  await engine.pull()
  expect(getDictationTemplateService().getById(form.id)).toMatchObject({ name: 'Call', fields })
  expect(
    getMeetingDocTemplateService()
      .getAll()
      .filter(({ isBuiltin }) => !isBuiltin),
  ).toEqual([])
  expect(getCustomInstructionService().getById('builtin-translate')?.prompt).toContain('자연스럽고')
})

test('a computer that another device disconnected notices, and is new after the next sign-in', async () => {
  const info: DeviceInfo = { platform: 'windows', device_name: 'Desk', app_version: '1', os_version: '11' }
  const checkIn = (isSignIn: boolean, knownDeviceId: string | null) =>
    checkInDesktopDevice({ client, userId, isSignIn, knownDeviceId, info })
  const first = await checkIn(true, null)
  const deviceId = first.status === 'active' ? first.deviceId : ''
  expect(await checkIn(false, deviceId)).toEqual(first)
  expect(await isDeviceRevoked(client, userId, deviceId)).toBe(false)
  await elsewhere('update devices set revoked_at = now()')
  expect(await isDeviceRevoked(client, userId, deviceId)).toBe(true)
  expect(await checkIn(false, deviceId)).toEqual({ status: 'revoked' })
  expect(await checkIn(true, null)).toMatchObject({ status: 'active', deviceId: expect.not.stringContaining(deviceId) })
})

test('a run that is left behind writes nothing into the next account’s database', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    values ('${randomUUID()}', '${userId}', 'Ann’s', 'dictation', 'completed')`)
  backend.fault = () => ({ delayMs: 30 })
  const run = engine.pull()
  await vi.waitFor(() => expect(backend.requests.at(-1)?.path).toContain('history'))
  openForUser('bob')
  await expect(run).rejects.toThrow('Sync aborted')
  expect(entries()).toEqual([])
})

test('a first download goes on where the line broke, also through what was written all at once', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${userId}', 'record ' || i, 'dictation', 'completed' from generate_series(1, 1000) i`)
  backend.rowCap = 100
  const counts: number[] = []
  for (let run = 0; run < 3; run++) {
    let pages = 0
    backend.fault = ({ path }) => (path.endsWith('/history') && ++pages > 4 ? { cut: 'before' } : undefined)
    await engine.pull()
    counts.push(entries().length)
  }
  expect(counts).toEqual([400, 800, 1000])
  backend.fault = undefined
  expect((await engine.pull()).errors).toEqual([])
})

test('the first of many records are there to see before the last have arrived', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${userId}', 'record ' || i, 'dictation', 'completed' from generate_series(1, 600) i`)
  const seen: number[] = []
  engine.on('arrival', () => seen.push(entries().length))
  await engine.pull()
  expect([seen, entries().length]).toEqual([[500], 600])
})

test('a full disk loses nothing of what other devices did', async () => {
  addEntry('deleted elsewhere')
  await engine.runFullSync()
  await elsewhere('delete from history')
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${userId}', repeat('word ', 20000), 'dictation', 'completed' from generate_series(1, 20)`)
  const { $client } = getDatabase()
  // Enough room for a note of where reading stopped, and for none of the entries.
  $client.pragma(`max_page_count = ${Number($client.pragma('page_count', { simple: true })) + 14}`)
  expect((await engine.pull()).errors).toEqual(['history: database or disk is full'])
  $client.pragma('max_page_count = 1000000')
  expect((await engine.pull()).errors).toEqual([])
  expect(entries()).toHaveLength(20)
})

test('what the server refuses waits longer each time, then for the user', async () => {
  const id = addEntry('refused')
  getDatabase().$client.exec(`UPDATE history SET mode = 'unknown' WHERE id = '${id}'`)
  for (let attempt = 0; attempt < 5; attempt++) {
    expect(outboxCounts()).toEqual({ pending: 1, parked: 0 })
    await engine.flush()
    clockOffset += 3_600_000
  }
  expect(outboxCounts()).toEqual({ pending: 0, parked: 1 })
  getDatabase().update(history).set({ mode: 'dictation' }).run()
  expect((await engine.flush()).pushed).toBe(0)
  expect((await engine.flush({ releaseParked: true })).pushed).toBe(1)
})
