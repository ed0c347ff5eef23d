import { expect, test } from 'vitest'
import { readLines } from './byte-lines.ts'

test('a line without end is given up before it fills the memory', async () => {
  const piece = new Uint8Array(1024 * 1024).fill(65)
  let sent = 0
  const endless = { read: async () => ({ done: ++sent > 100, value: piece }), cancel: async () => undefined }
  await expect(readLines(endless).next()).rejects.toThrow('without end')
  expect(sent).toBeLessThan(20)
})
