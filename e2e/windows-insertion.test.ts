import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type Display, openDisplay, until } from './support/display.ts'
import { openWindowsMachine, type WindowsMachine } from './support/windows/machine.ts'

const UNICODE_TEXT = '13'
const utf16 = (text: string) => Buffer.from(`${text}\0`, 'utf16le').toString('base64')
const MINE = { [UNICODE_TEXT]: utf16('mine') }
const LONG = '한글 abc 가나다.\n'.repeat(100)

let display: Display
let machine: WindowsMachine

beforeAll(async () => {
  display = await openDisplay()
  machine = await openWindowsMachine(display)
  await machine.open('Notepad', 'notepad')
})
afterAll(async () => {
  await machine.stop()
  await display.stop()
})
beforeEach(async () => {
  await machine.desk.fill('')
  await machine.desk.setClipboard(MINE)
})

async function insert(method: string, ...texts: string[]): Promise<string> {
  const inserting = machine.startScript('e2e/support/windows/insert.ts', [method, ...texts])
  await inserting.ended
  return inserting.output()
}
async function holds(text: string): Promise<void> {
  let held = ''
  const look = async () => {
    held = await machine.desk.text()
    return held === text
  }
  await until(text.slice(-20), look).catch(() => expect(held).toBe(text))
}

test.each([
  ['a password manager’s', { ...MINE, ExcludeClipboardContentFromMonitorProcessing: 'AA==' }],
  ['of a kind that nobody else knows', { 'Cells of a sheet': 'AAAA' }],
])('a clipboard that is %s stays untouched', async (_what, formats) => {
  await machine.desk.setClipboard(formats)
  expect(await insert('clipboard', 'dictated')).toContain('inserted by keyboard')
  await holds('dictated')
  expect(await machine.desk.clipboard()).toMatchObject(formats)
})

test('what was copied before comes back, also while another program holds the clipboard', async () => {
  const inserting = insert('clipboard', 'dictated')
  await holds('dictated')
  await machine.desk.holdClipboard(900)
  await inserting
  expect(await machine.desk.clipboard()).toMatchObject(MINE)
})

test('a program that hangs finds the text when it wakes up, and not what was copied before', async () => {
  await machine.desk.hang()
  const answer = await insert('clipboard', 'dictated').finally(() => machine.desk.wake())
  expect(answer).toContain('the application hangs')
  await holds('dictated')
  expect(await machine.desk.clipboard()).toMatchObject({ [UNICODE_TEXT]: utf16('dictated') })
})

test('a paste that waits behind many keys finds the text as well', async () => {
  await insert('keyboard', LONG)
  await insert('clipboard', 'dictated')
  await holds(`${LONG.replaceAll('\n', '\r\n')}dictated`)
})
