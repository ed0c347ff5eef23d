import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../outside/model-server/server.ts'
import { startWindowsSession, type WindowsSession } from './support/windows/session.ts'

const utf16 = (text: string) => Buffer.from(`${text}\0`, 'utf16le').toString('base64')
const bytes = (text: string) => Buffer.from(text, 'latin1').toString('base64')

/** A list of files as Windows keeps it: 20 bytes that say where the names begin and that they are UTF-16. */
const files = (...names: string[]) => {
  const header = Buffer.alloc(20)
  header.writeUInt32LE(header.length)
  header.writeUInt32LE(1, 16)
  return Buffer.concat([header, Buffer.from(`${names.join('\0')}\0\0`, 'utf16le')]).toString('base64')
}
const picture = () => {
  const header = Buffer.alloc(40)
  for (const [offset, value] of [
    [0, 40],
    [4, 4],
    [8, 4],
    [12, 0x200001],
  ] as const)
    header.writeUInt32LE(value, offset)
  return Buffer.concat([header, Buffer.from(Array.from({ length: 64 }, (_, index) => index * 3))]).toString('base64')
}
const TEXT = '13'
const HTML = 'HTML Format'
const HTML_HEADER_BYTES = 97
/** Formatted text as Windows keeps it, which says first where its parts lie. */
const formatted = (fragment: string) => {
  const page = `<html><body><!--StartFragment-->${fragment}<!--EndFragment--></body></html>`
  const start = page.indexOf(fragment)
  const [from, to, fragmentFrom, fragmentTo] = [0, page.length, start, start + fragment.length].map((place) =>
    String(HTML_HEADER_BYTES + place).padStart(8, '0'),
  )
  const places = `StartHTML:${from}\r\nEndHTML:${to}\r\nStartFragment:${fragmentFrom}\r\nEndFragment:${fragmentTo}`
  return bytes(`Version:0.9\r\n${places}\r\n${page}`)
}
const clipboards: Record<string, Record<string, string>> = {
  text: { [TEXT]: utf16('before 한 café') },
  'formatted text': { [TEXT]: utf16('x'), [HTML]: formatted('<b>x</b>'), 'Rich Text Format': bytes('{\\rtf1 x}') },
  'a picture': { '8': picture() },
  files: { '15': files('C:\\windows\\win.ini'), 'Preferred DropEffect': bytes('\x02\0\0\0') },
}

const WORDPAD = 'C:\\Program Files\\Windows NT\\Accessories\\wordpad.exe'

let models: ModelServer
let session: WindowsSession
beforeAll(async () => {
  models = await startModelServer()
  session = await startWindowsSession({ ollamaServerUrl: models.url })
  for (const [title, program] of [
    ['WordPad', WORDPAD],
    ['Notepad', 'notepad'],
  ] as const)
    await session.machine.open(title, program)
})
afterAll(async () => {
  await session?.stop()
  await models?.close()
})

/** What the model makes of the next dictations. */
const modelAnswers = (reply: (text: string) => string) =>
  models.planAlways('/api/generate', { reply: ({ text }) => reply(text) })

test('the clipboard holds what it held', async () => {
  const { machine, speak, reads, engine, logged } = session
  engine({ text: 'These words were spoken. 안녕' })
  for (const [name, held] of Object.entries(clipboards)) {
    await machine.fill('Notepad', `${name}: `)
    await machine.desk.setClipboard(held)
    await speak()
    await reads(`${name}: These words were spoken. 안녕`)
    await logged(/Text inserted/)
    const { [HTML]: html, ...others } = await machine.desk.clipboard()
    const { [HTML]: heldHtml, ...heldOthers } = held
    expect(others, name).toMatchObject(heldOthers)
    // Written anew, around the same content.
    expect(html === undefined).toBe(heldHtml === undefined)
    if (html) expect(Buffer.from(html, 'base64').toString()).toContain('<b>x</b>')
  }
})

test.each(['clipboard', 'keyboard'])('lines and scripts of all kinds arrive by the %s', async (insertMethod) => {
  const { machine, speak, reads, engine, set } = session
  await set({ insertMethod, defaultLLMAction: 'expand' })
  engine({ text: 'Two things.' })
  modelAnswers(() => 'Zwölf Boxkämpfer: 안녕하세요 😀\n- 하나\n- "two" \\ %TEMP%')
  for (const title of ['WordPad', 'Notepad']) {
    await machine.fill(title, '')
    await speak()
    await reads('Zwölf Boxkämpfer: 안녕하세요 😀\r\n- 하나\r\n- "two" \\ %TEMP%')
  }
})

test('the command key works on the selected text, which gives way to the answer', async () => {
  const { machine, command, reads, engine, set } = session
  await set({ insertMethod: 'clipboard', defaultLLMAction: 'none' })
  engine({ text: 'Make this shorter.' })
  modelAnswers((text) => (text === 'the long words' ? 'it' : 'Nothing was selected'))
  await machine.desk.setClipboard({ [TEXT]: utf16('copied') })
  await machine.desk.fill('Please read the long words, 안녕.')
  await machine.desk.select(12, 26)
  await command()
  await reads('Please read it, 안녕.')
})
