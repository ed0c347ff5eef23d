import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readWindowsField, stopWindowsReader } from './windows-field.ts'

/** In the reader's place: it answers twice, and ends at the third question. */
const script = `
  let count = 0
  process.on('message', () => (++count < 3 ? process.send({ text: '안녕 ' + count }) : process.exit()))`

test('a reader that keeps running answers, and is started again when it has ended', async () => {
  const reader = join(mkdtempSync(join(tmpdir(), 'reader-')), 'reader.mjs')
  writeFileSync(reader, script)
  const read = () => readWindowsField(reader)
  expect([await read(), await read()]).toEqual([{ text: '안녕 1' }, { text: '안녕 2' }])
  expect(await read()).toEqual({ available: false, reason: 'reader-ended' })
  expect(await read()).toEqual({ text: '안녕 1' })
  stopWindowsReader()
})
