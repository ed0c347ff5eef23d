import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Backend, startBackend } from './backend.ts'
import { removeOwnerlessRecordings } from './edge-functions/remove-recordings/remove-ownerless.ts'

let backend: Backend
const query = (sql: string) => backend.database.query(sql)

beforeAll(async () => {
  backend = await startBackend()
})
afterAll(() => backend.stop())

test('whatever names a row of another table is found without reading its own table', async () => {
  expect(
    await query(`select conrelid::regclass::text as table, conkey from pg_constraint
      where contype = 'f' and connamespace = 'public'::regnamespace and not exists (
        select from pg_index where indrelid = conrelid and indkey[0] = conkey[1]
      )`),
  ).toEqual([])
})

test('recordings go a day after what they belonged to, and at once with their account', async () => {
  const ann = await backend.accounts.person('ann@example.com')
  const gone = await backend.accounts.person('gone@example.com')
  const store = (owner: string, name: string) =>
    query(`insert into storage.objects (bucket_id, name) values ('audio', '${owner}/desktop/history/${name}.wav')`)
  const names = async () =>
    (await query(`select split_part(name, '/', 4) as name from storage.objects order by 1`)).map(({ name }) => name)
  await query(`insert into history (id, user_id, original_text, mode, status)
    select gen_random_uuid(), '${ann.id}', text, 'dictation', 'completed' from unnest(array['kept', 'deleted']) text`)
  await query(`insert into audio_files (user_id, history_id, storage_key, mime_type, size_bytes, sha256, upload_status)
    select user_id, id, user_id || '/desktop/history/' || original_text || '.wav', 'audio/wav', 1, '', 'uploaded' from history`)
  for (const name of ['kept', 'deleted', 'without a row']) await store(ann.id, name)
  await store(gone.id, 'of nobody')
  const other = await backend.accounts.person('other@example.com')
  await query(`insert into history (id, user_id, original_text, mode, status)
    values (gen_random_uuid(), '${other.id}', 'names what is not theirs', 'dictation', 'completed')`)
  await query(`insert into audio_files (user_id, history_id, storage_key, mime_type, size_bytes, sha256, upload_status)
    select user_id, id, '${ann.id}/desktop/history/deleted.wav', 'audio/wav', 1, '', 'uploaded'
    from history where user_id = '${other.id}'`)
  await query("delete from history where original_text = 'deleted'")
  await query(`delete from auth.users where id = '${gone.id}'`)

  await removeOwnerlessRecordings(backend)
  expect(await names()).toEqual(['deleted.wav', 'kept.wav', 'without a row.wav'])
  await query("update stand_in.clock set start = now() - interval '2 days', speed = 2")
  await removeOwnerlessRecordings(backend)
  expect(await names()).toEqual(['kept.wav'])
  expect(await query(`select from audio_files where user_id = '${ann.id}'`)).toHaveLength(1)
})
