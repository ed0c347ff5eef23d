import { expect, test, vi } from 'vitest'
import { readWindowsField, stopWindowsReader } from './windows-field.ts'

/** In the script's place: it answers each line, and ends at the third. */
const script = `
  const socket = require('node:net').connect(Number(process.argv[1]), '127.0.0.1')
  let count = 0
  socket.on('data', () => ++count < 3 ? socket.write(JSON.stringify({ text: '안녕 ' + count }) + '\\n') : process.exit())`

test('a script that keeps running answers, and is started again when it has ended', async () => {
  const read = () => readWindowsField([process.execPath, '-e', script])
  expect(await read()).toEqual({ available: false, reason: 'starting' })
  await vi.waitFor(async () => expect(await read()).toEqual({ text: '안녕 1' }))
  expect(await read()).toEqual({ text: '안녕 2' })
  expect(await read()).toMatchObject({ reason: 'reader-ended' })
  expect(await read()).toMatchObject({ reason: 'starting' })
  stopWindowsReader()
  await vi.waitFor(async () =>
    expect(await readWindowsField(['no-such-program'])).toMatchObject({ reason: 'uiautomation-missing' }),
  )
})
