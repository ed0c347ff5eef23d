import { randomUUID } from 'node:crypto'
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { eq } from 'drizzle-orm'
import { expect, test, vi } from 'vitest'
import type { SyncEntity } from '../../shared/cloud/cloud-account.ts'
import { getDatabase, openForUser } from '../data/database.ts'
import { getSyncState } from '../data/sync-state.ts'
import { dictionary, history, meetingMemos, meetingSessions, ragChunks, ragDocuments } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getDictionaryService } from '../dictionary/dictionary-service.ts'
import { syncStateRecordingLedger } from '../meetings/recording/local-recording-ledger.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getMemoService } from '../records/memo-service.ts'
import { configSet } from '../settings/config-service.ts'
import { readRows } from './adapters/local-rows.ts'
import { TABLE_ADAPTERS } from './adapters/table-adapters.ts'
import { checkInDesktopDevice, type DeviceInfo, isDeviceRevoked } from './device-registration.ts'
import { enqueueChange, outboxCounts } from './outbox.ts'
import { syncedAccountPerTest } from './testing/synced-account.ts'

const DAY = 86_400_000

const folder = dataFolderPerTest()
const account = syncedAccountPerTest()
const { elsewhere } = account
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
  await account.engine.runFullSync()
  await elsewhere(`create table kept as select * from history where id = '${restored}'`)
  await elsewhere('delete from history')
  await elsewhere('insert into history select * from kept')
  await elsewhere('drop table kept')
  getHistoryService().update({ id: gone, originalText: 'edited' })
  const { deleted, errors } = await account.engine.flush()
  expect([entries(), deleted, errors]).toEqual([['restored'], 1, []])
  expect(await elsewhere('select original_text from history')).toEqual([{ original_text: 'restored' }])
})

test('a device that was away too long drops what the server no longer has, and keeps what it never sent', async () => {
  addEntry('deleted long ago')
  addEntry('also')
  await account.engine.runFullSync()
  await elsewhere("delete from history where original_text = 'also'")
  await account.engine.pull()
  await elsewhere('delete from history')
  await elsewhere('delete from sync_tombstones')
  addEntry('never sent')
  account.clockOffset = 200 * DAY
  account.backend.rowCap = 1
  await account.engine.runFullSync()
  expect(entries()).toEqual(['never sent'])
})

test('one word is one term, whoever added it and whatever happened to it', async () => {
  const remoteTerm = (word: string) =>
    elsewhere(
      `insert into dictionary (id, user_id, word, usage_count) values ('${randomUUID()}', '${account.userId}', '${word}', 3)`,
    )
  await remoteTerm('api')
  const { id } = getDictionaryService().add({ word: 'API', pronunciation: 'ay pea eye' })
  getDatabase().update(dictionary).set({ usageCount: 7 }).where(eq(dictionary.id, id)).run()
  await account.engine.flush()
  expect(await elsewhere('select word, usage_count, pronunciation from dictionary')).toEqual([
    { word: 'api', usage_count: 7, pronunciation: 'ay pea eye' },
  ])
  expect(words()).toEqual(['api'])

  // Deleted and added anew before anything was sent.
  const [adopted] = getDatabase().select().from(dictionary).all()
  getDictionaryService().delete(adopted?.id ?? '')
  getDictionaryService().add({ word: 'api' })
  await account.engine.flush()
  await account.engine.pull()
  expect(words()).toEqual(['api'])

  // Renamed to a word that another device has added: both terms stay what they are there.
  const own = getDictionaryService().add({ word: 'old' })
  await account.engine.flush()
  await remoteTerm('new')
  getDictionaryService().update({ id: own.id, word: 'New' })
  await account.engine.runFullSync()
  expect(words()).toEqual(['api', 'new', 'old'])

  expect(outboxCounts()).toEqual({ pending: 0, parked: 0 })
})

test('of a record that two devices change, each keeps what the other left alone', async () => {
  const id = addEntry('as it was heard')
  await account.engine.runFullSync()
  const entry = () => elsewhere('select original_text, title, is_favorite from history')
  await elsewhere("update history set original_text = 'corrected', title = 'of the phone'")
  getHistoryService().setFavorite(id, true)
  getHistoryService().update({ id, title: 'of this computer' })
  await account.engine.flush()
  const both = { original_text: 'corrected', title: 'of this computer', is_favorite: true }
  expect(await entry()).toEqual([both])
  await account.engine.pull()
  expect(readRows(history, [id])).toMatchObject([{ originalText: 'corrected', isFavorite: true }])

  // What was read of it while the own change waited doesn't go back with it either.
  getHistoryService().setFavorite(id, false)
  await elsewhere("update history set original_text = 'corrected again'")
  await account.engine.pull()
  await elsewhere("update history set original_text = 'and again'")
  await account.engine.flush()
  expect(await entry()).toEqual([{ ...both, original_text: 'and again', is_favorite: false }])
})

test('a change whose answer was lost is neither forgotten when it is taken back, nor sent over what came after', async () => {
  const cutAnswers = () => {
    account.backend.fault = ({ method }) => (method === 'GET' ? undefined : { cut: 'after' })
  }
  const id = addEntry('new')
  cutAnswers()
  await account.engine.flush()
  account.backend.fault = undefined
  account.clockOffset += DAY
  await elsewhere("update history set original_text = 'corrected'")
  getHistoryService().update({ id, title: 'first' })
  await account.engine.flush()
  expect(await elsewhere('select original_text, title from history')).toEqual([
    { original_text: 'corrected', title: 'first' },
  ])

  getHistoryService().update({ id, title: 'second' })
  cutAnswers()
  await account.engine.flush()
  account.backend.fault = undefined
  account.clockOffset += DAY
  getHistoryService().update({ id, title: 'first' })
  await account.engine.runFullSync()
  expect(await elsewhere('select title from history')).toEqual([{ title: 'first' }])
})

test('what is newer here than on the server at the first sync survives a first sending that fails', async () => {
  const id = addEntry('old')
  await account.engine.runFullSync()
  // As in a database that was never compared with the server's.
  getDatabase().$client.exec("DELETE FROM sync_state WHERE key = 'backfill:v1'")
  getHistoryService().update({ id, originalText: 'new' })
  account.backend.fault = ({ method, path }) =>
    method !== 'GET' && path.endsWith('/history') ? { cut: 'before' } : undefined
  await account.engine.runFullSync()
  account.backend.fault = undefined
  account.clockOffset += DAY
  await account.engine.runFullSync()
  expect([entries(), await elsewhere('select original_text from history')]).toEqual([
    ['new'],
    [{ original_text: 'new' }],
  ])
})

test('a change that waits from a version that named no fields goes with all of them', async () => {
  const id = addEntry('old')
  await account.engine.runFullSync()
  getDatabase().$client.exec(`UPDATE history SET original_text = 'new', title = 'named';
    INSERT INTO sync_outbox (entity, row_id, op, queued_at) VALUES ('history', '${id}', 'upsert', 1)`)
  await account.engine.flush()
  expect(await elsewhere('select original_text, title from history')).toEqual([
    { original_text: 'new', title: 'named' },
  ])
})

/** What the server has for itself or for other programs. */
const NOT_READ: Partial<Record<SyncEntity, string[]>> = {
  custom_instructions: ['builtin_key'],
  user_templates: ['is_builtin'],
  knowledge_documents: ['title', 'indexed', 'indexed_at'],
}

test.each(TABLE_ADAPTERS)('every column that the server has of $entity is read and sent', async ({ entity, rows }) => {
  const columns = await elsewhere<{ name: string }>(
    `select column_name::text as name from information_schema.columns where table_schema = 'public' and table_name = '${entity}'`,
  )
  const known = [...rows.fields.map(([, { name }]) => name), ...(NOT_READ[entity] ?? [])]
  expect(known.sort()).toEqual(
    columns
      .map(({ name }) => name)
      .filter((name) => !['id', 'user_id', 'updated_at'].includes(name))
      .sort(),
  )
})

test('a memo waits for its meeting on both ways, and holds no other up', async () => {
  const memo = (sessionId: string, content: string) => {
    const id = randomUUID()
    getDatabase().insert(meetingMemos).values({ id, sessionId, content, timestampMs: 0, createdAt: 1 }).run()
    enqueueChange('meeting_memos', id, 'upsert', [])
  }
  const meeting = randomUUID()
  const times = { startedAt: 1, createdAt: 1, updatedAt: 1 }
  getDatabase()
    .insert(meetingSessions)
    .values({ id: meeting, status: 'completed', rawTranscript: '[00:01] one\n[00:04] [Ann] two', ...times })
    .run()
  enqueueChange('meetings', meeting, 'upsert', [])
  memo(meeting, 'good')
  memo(randomUUID(), 'orphan')
  const { errors } = await account.engine.flush()
  expect(errors).toHaveLength(1)
  expect(await elsewhere('select content from meeting_memos')).toEqual([{ content: 'good' }])
  expect(await elsewhere('select duration_ms, speaker, text from transcripts order by segment_index')).toEqual([
    { duration_ms: 3000, speaker: null, text: 'one' },
    { duration_ms: null, speaker: 'Ann', text: 'two' },
  ])

  await elsewhere(
    `insert into meetings (id, user_id, status, started_at) values ('${randomUUID()}', '${account.userId}', 'completed', now())`,
  )
  await elsewhere(`insert into meeting_memos (id, user_id, meeting_id, content)
    select gen_random_uuid(), user_id, id, 'from the phone' from meetings where id <> '${meeting}'`)
  // The meetings can't be read for now, nor what belongs to them.
  account.backend.fault = ({ path }) => (path.endsWith('/meetings') ? { status: 500 } : undefined)
  expect((await account.engine.pull()).isUpToDate).toBe(false)
  account.backend.fault = undefined
  await account.engine.pull()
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
  enqueueChange('meetings', id, 'upsert', [])
  await account.engine.flush()
  await elsewhere('delete from meetings')
  await account.engine.pull()
  syncStateRecordingLedger.clear(id)
  await account.engine.runFullSync()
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
  await account.engine.flush()
  await account.engine.sendRecordings()
  enqueueChange('history_audio', id, 'upsert')
  await account.engine.sendRecordings()
  expect(await elsewhere('select name from storage.objects')).toEqual([
    { name: `${account.userId}/desktop/history/${id}.wav` },
  ])
  expect(await elsewhere('select size_bytes, duration_ms from audio_files')).toEqual([
    { size_bytes: 1000, duration_ms: 2000 },
  ])

  getHistoryService().delete(id)
  await account.engine.flush()
  expect(await elsewhere('select name from storage.objects union select storage_key from audio_files')).toEqual([])
})

test('a recording that takes long keeps no new entry waiting', async () => {
  writeFileSync(folder.path('long.wav'), 'RIFF')
  getHistoryService().create({ originalText: 'long', duration: 9, audioLocalPath: folder.path('long.wav') })
  await account.engine.flush()
  const { promise: isNewEntryThere, resolve } = Promise.withResolvers<void>()
  account.backend.fault = ({ path }) => (path.startsWith('/storage/') ? { until: isNewEntryThere } : undefined)
  const sending = account.engine.sendRecordings()
  addEntry('new')
  await account.engine.flush()
  expect(await elsewhere('select original_text from history')).toHaveLength(2)
  expect(await elsewhere('select name from storage.objects')).toEqual([])
  resolve()
  await sending
  expect(await elsewhere('select name from storage.objects')).toHaveLength(1)
})

test('a document of the knowledge base arrives whole or not yet', async () => {
  const id = randomUUID()
  const chunks = Array.from({ length: 450 }, (_, index) => `part ${index}`)
  await elsewhere(`insert into knowledge_documents (id, user_id, title, file_type, chunk_count)
    values ('${id}', '${account.userId}', 'Manual', 'md', 450)`)
  for (const statement of [
    'alter table knowledge_documents disable trigger stamp_updated_at',
    "update knowledge_documents set updated_at = now() - interval '1 hour'",
    'alter table knowledge_documents enable trigger stamp_updated_at',
    `insert into knowledge_documents (id, user_id, title, file_type)
      values ('${randomUUID()}', '${account.userId}', 'Newer', 'md')`,
  ]) {
    await elsewhere(statement)
  }
  const add = (from: number, to: number) =>
    elsewhere(
      `insert into knowledge_chunks select '${id}', index, 'part ' || index from generate_series(${from}, ${to}) index`,
    )
  await add(0, 300)
  account.backend.rowCap = 100
  await account.engine.pull()
  expect(getDatabase().select().from(ragDocuments).all()).toEqual([])
  // However long the server is out of order meanwhile.
  account.backend.fault = () => ({ status: 500 })
  for (let pulls = 0; pulls < 5; pulls++) await account.engine.pull()
  account.backend.fault = undefined
  await add(301, 449)
  await account.engine.pull()
  const stored = getDatabase().select().from(ragChunks).orderBy(ragChunks.chunkIndex).all()
  expect(stored.map(({ content }) => content)).toEqual(chunks)
})

test('a tag that is taken off and put on again survives a first sending that fails', async () => {
  const entry = addEntry('tagged')
  await account.engine.flush()
  getMemoService().addTag(entry, 'work')
  getMemoService().removeTag(entry, 'work')
  getMemoService().addTag(entry, 'work')
  account.backend.fault = ({ path }) => (path.includes('memo_tag_v1') ? { status: 500 } : undefined)
  await account.engine.runFullSync()
  account.backend.fault = undefined
  account.clockOffset = DAY
  await account.engine.runFullSync()
  expect(getMemoService().getAllTags()).toEqual([{ tag: 'work', count: 1 }])
  expect(await elsewhere('select tag from memo_tags')).toEqual([{ tag: 'work' }])
})

test('a computer keeps its place when its settings are lost, notices that another device disconnected it, and is new after the next sign-in', async () => {
  const info: DeviceInfo = { platform: 'windows', device_name: 'Desk', app_version: '1', os_version: '11' }
  const checkIn = (isSignIn: boolean, knownDeviceId: string | null) =>
    checkInDesktopDevice({ client: account.client, userId: account.userId, isSignIn, knownDeviceId, info })
  const first = await checkIn(true, null)
  const deviceId = first.status === 'active' ? first.deviceId : ''
  configSet('deviceInstallationId', null)
  expect(await checkIn(false, deviceId)).toEqual(first)
  expect(await isDeviceRevoked(account.client, account.userId, deviceId)).toBe(false)
  await elsewhere('update devices set revoked_at = now()')
  expect(await isDeviceRevoked(account.client, account.userId, deviceId)).toBe(true)
  expect(await checkIn(false, deviceId)).toEqual({ status: 'revoked' })
  expect(await checkIn(true, null)).toMatchObject({ status: 'active', deviceId: expect.not.stringContaining(deviceId) })
})

test('a run that is left behind writes nothing into the next account’s database', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    values ('${randomUUID()}', '${account.userId}', 'Ann’s', 'dictation', 'completed')`)
  account.backend.fault = () => ({ delayMs: 30 })
  const run = account.engine.pull()
  await vi.waitFor(() => expect(account.backend.requests.at(-1)?.path).toContain('history'))
  openForUser('bob')
  await expect(run).rejects.toThrow('Sync aborted')
  expect(entries()).toEqual([])
})

test('years of records are asked for no more once nothing older can follow, and what is committed late is read', async () => {
  const insert = (text: string, count: number, age = 0) =>
    elsewhere(`insert into history (id, user_id, original_text, mode, status, updated_at) select gen_random_uuid(),
      '${account.userId}', '${text}', 'dictation', 'completed', now() - interval '${age} s' from generate_series(1, ${count})`)
  const countRequests = async () => {
    const before = account.backend.requests.length
    await account.engine.pull()
    return account.backend.requests.slice(before).filter(({ path }) => path.endsWith('/history')).length
  }
  const runningTime = vi.spyOn(performance, 'now')
  const passMinute = () => runningTime.mockReturnValue(performance.now() + 61_000)
  await insert('old', 1200)
  await countRequests()
  await elsewhere('alter table history disable trigger stamp_updated_at')
  await insert('committed late', 1, 30)
  await elsewhere('alter table history enable trigger stamp_updated_at')
  passMinute()
  expect(await countRequests()).toBeGreaterThan(1)
  expect(entries()).toContain('committed late')
  expect(await countRequests()).toBe(1)
  await insert('new', 1)
  await countRequests()
  expect(entries()).toContain('new')
  // Something older may follow again.
  expect(await countRequests()).toBeGreaterThan(1)
  runningTime.mockRestore()
})

test('a first download goes on where the line broke', async () => {
  await elsewhere('alter table history disable trigger stamp_updated_at')
  await elsewhere(`insert into history (id, user_id, original_text, mode, status, updated_at)
    select gen_random_uuid(), '${account.userId}', 'record ' || i, 'dictation', 'completed', now() - i * interval '1 hour'
      from generate_series(1, 1000) i`)
  await elsewhere('alter table history enable trigger stamp_updated_at')
  account.backend.rowCap = 100
  const counts: number[] = []
  for (let run = 0; run < 3; run++) {
    let pages = 0
    account.backend.fault = ({ path }) => (path.endsWith('/history') && ++pages > 4 ? { cut: 'before' } : undefined)
    await account.engine.pull()
    counts.push(entries().length)
  }
  // Each reading begins with the last row of the one before.
  expect(counts).toEqual([400, 799, 1000])
})

test('a reading that broke after the last record counts as read, and doesn’t begin anew', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${account.userId}', 'record ' || i, 'dictation', 'completed' from generate_series(1, 9) i`)
  let pages = 0
  account.backend.fault = ({ path }) => (path.endsWith('/history') && ++pages > 1 ? { status: 503 } : undefined)
  await account.engine.pull()
  account.backend.fault = undefined
  await account.engine.pull()
  expect(getSyncState('cursor:rows:history')).toContain('"ts"')
})

test('the first of many records are there to see before the last have arrived', async () => {
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${account.userId}', 'record ' || i, 'dictation', 'completed' from generate_series(1, 600) i`)
  const seen: number[] = []
  account.engine.on('arrival', () => seen.push(entries().length))
  await account.engine.pull()
  expect([seen, entries().length]).toEqual([[500], 600])
})

test('a full disk loses nothing of what other devices did', async () => {
  addEntry('deleted elsewhere')
  await account.engine.runFullSync()
  await elsewhere('delete from history')
  await elsewhere(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${account.userId}', repeat('word ', 20000), 'dictation', 'completed' from generate_series(1, 20)`)
  const { $client } = getDatabase()
  // Enough room for a note of where reading stopped, and for none of the entries.
  $client.pragma(`max_page_count = ${Number($client.pragma('page_count', { simple: true })) + 14}`)
  expect((await account.engine.pull()).errors).toEqual(['history: database or disk is full'])
  $client.pragma('max_page_count = 1000000')
  expect((await account.engine.pull()).errors).toEqual([])
  expect(entries()).toHaveLength(20)
})

test('what the server refuses waits longer each time, then for the user', async () => {
  const id = addEntry('refused')
  getDatabase().$client.exec(`UPDATE history SET mode = 'unknown' WHERE id = '${id}'`)
  for (let attempt = 0; attempt < 5; attempt++) {
    expect(outboxCounts()).toEqual({ pending: 1, parked: 0 })
    await account.engine.flush()
    account.clockOffset += 3_600_000
  }
  expect(outboxCounts()).toEqual({ pending: 0, parked: 1 })
  getDatabase().update(history).set({ mode: 'dictation' }).run()
  expect((await account.engine.flush()).pushed).toBe(0)
  expect((await account.engine.flush({ releaseParked: true })).pushed).toBe(1)

  addEntry('refused once')
  account.backend.fault = ({ method }) => (method === 'POST' ? { status: 503 } : undefined)
  await account.engine.flush()
  account.backend.fault = undefined
  expect((await account.engine.flush()).pushed).toBe(0)
  expect((await account.engine.flush({ releaseParked: true })).pushed).toBe(1)
})
