import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readWindowsField, stopWindowsReader } from './windows-field.ts'

/** In the reader's place: it answers twice, and ends at the third question. It starts as slowly as a busy machine does. */
const script = `
  import { existsSync } from 'node:fs'
  while (!existsSync(import.meta.filename + '.go'));
  let count = 0
  process.on('message', () => (++count < 3 ? process.send({ text: '안녕 ' + count }) : process.exit()))
  process.send('ready')`

test('a reader that keeps running answers, however late it was up, and is started again when it has ended', async () => {
  const reader = join(mkdtempSync(join(tmpdir(), 'reader-')), 'reader.mjs')
  writeFileSync(reader, script)
  const read = (late = new AbortController().signal) => readWindowsField(late, reader)
  const impatient = new AbortController()
  const unanswered = read(impatient.signal)
  impatient.abort()
  expect(await unanswered).toMatchObject({ available: false })
  writeFileSync(`${reader}.go`, '')
  expect([await read(), await read()]).toEqual([{ text: '안녕 1' }, { text: '안녕 2' }])
  expect(await read()).toEqual({ available: false, reason: 'reader-ended' })
  expect(await read()).toEqual({ text: '안녕 1' })
  stopWindowsReader()
})
