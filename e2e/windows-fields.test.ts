import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Display, openDisplay } from './support/display.ts'
import { openWindowsMachine, type WindowsMachine } from './support/windows/machine.ts'

const LINE = 'Eine Zeile von vielen.'

let display: Display
let machine: WindowsMachine
beforeAll(async () => {
  display = await openDisplay()
  machine = await openWindowsMachine(display)
})
afterAll(async () => {
  await machine.stop()
  await display.stop()
})

async function read() {
  const reading = machine.startScript('e2e/support/windows/read-field.ts')
  await reading.ended
  return JSON.parse(reading.output())
}
const beforeCaret = ({ text, caretOffset }: { text: string; caretOffset: number }) => text.slice(0, caretOffset)

test.each([
  ['Notepad', 'notepad', '\r\n'],
  ['WordPad', 'C:\\Program Files\\Windows NT\\Accessories\\wordpad.exe', '\n'],
])('%s tells its text, caret and selection, also of a very long text', async (title, program, lineBreak) => {
  await machine.open(title, program)
  await machine.desk.fill('안녕 😀')
  await display.press('Return')
  await display.type('ab c')
  await display.press('Left')
  const field = await read()
  expect(field).toMatchObject({ isEditable: true, isPassword: false, hasSelection: false })
  expect([field.text, beforeCaret(field)]).toEqual([`안녕 😀${lineBreak}ab c`, `안녕 😀${lineBreak}ab `])
  expect(field.caretRect).toMatchObject({ height: expect.any(Number) })
  await display.press('shift+Left')
  expect(await read()).toMatchObject({ hasSelection: true, selectedText: ' ' })

  await machine.desk.fill(`${LINE}\r\n`.repeat(20_000))
  await display.press('ctrl+End')
  await display.type('teh ')
  const long = await read()
  expect(long.text.length).toBeLessThanOrEqual(200_000)
  expect(beforeCaret(long).slice(-50)).toBe(`${LINE}${lineBreak}${LINE}${lineBreak}teh `.slice(-50))
})

test('a document tells what stands around its caret, and nothing is left behind', async () => {
  const showDocument = (before: string) => {
    const text = Buffer.from(`${before}teh end`, 'utf16le')
    const content = Buffer.concat([Buffer.from(`${before.length + 4} 3\n`), text])
    writeFileSync(join(machine.folder, 'drive_c/document'), content)
  }
  showDocument(`${LINE}\r`.repeat(40_000))
  await machine.open('Task Manager', 'taskmgr')
  const field = await read()
  expect(field).toMatchObject({ isEditable: true, textSource: 'text', selectedText: 'end', controlName: 'left 0 here' })
  expect(field.text.startsWith(LINE)).toBe(true)
  expect([beforeCaret(field).slice(-8), field.text.slice(-3)]).toEqual([`len.\rteh `.slice(-8), 'end'])

  showDocument(LINE.repeat(40_000))
  const single = await read()
  expect([beforeCaret(single).slice(-8), single.text.slice(-3)]).toEqual(['len.teh ', 'end'])
})
