import { expect, test } from 'vitest'
import { getDatabase } from '../data/database.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { pruneInputData } from './retention.ts'

dataFolderPerTest()

test('old texts and what wouldn’t be learned today go, with the edges that name it; phrases have no age', async () => {
  const now = Date.now()
  const old = now - 31 * 86_400_000
  const { $client } = getDatabase()
  const phrase = $client.prepare(`INSERT INTO personal_phrases (id, phrase, source, app_name, created_at, last_used_at)
    VALUES (hex(randomblob(8)), ?, ?, ?, ${old}, ${old})`)
  const sample = $client.prepare(
    'INSERT INTO typing_samples (id, text, app_name, created_at) VALUES (hex(randomblob(8)), ?, ?, ?)',
  )
  const edge = $client.prepare('INSERT INTO phrase_edges (id, from_phrase, to_phrase, updated_at) VALUES (?, ?, ?, 1)')
  phrase.run('an old friend', 'typed', 'Mail')
  phrase.run('one more friend', 'typed', null)
  phrase.run('git push origin', 'typed', 'xterm')
  phrase.run('12:45 99%', 'zared', null)
  phrase.run('call me at 010-1234-5678', 'typed', null)
  edge.run('1', 'an old friend', 'one more friend')
  edge.run('2', 'an old friend', 'git push origin')
  edge.run('3', 'gone for long', 'an old friend')
  sample.run('written last month', null, old)
  sample.run('written this month', null, now)
  sample.run('written in an editor', 'Code.exe', now)

  await pruneInputData()
  const read = (sql: string) => $client.prepare(sql).pluck().all()
  expect(read('SELECT phrase FROM personal_phrases')).toEqual(['an old friend', 'one more friend'])
  expect(read('SELECT id FROM phrase_edges')).toEqual(['1'])
  expect(read('SELECT text FROM typing_samples')).toEqual(['written this month'])
})
