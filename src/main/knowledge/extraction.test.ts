import { appendFileSync, closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deflateRawSync, deflateSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import type { KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'
import { extractText } from './extraction.ts'

const folder = mkdtempSync(join(tmpdir(), 'extraction-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function textOf(kind: KnowledgeFileType, content: string | Buffer): Promise<string> {
  const path = join(folder, `document.${kind}`)
  writeFileSync(path, content)
  return extractText(path, kind)
}
const failureOf = (reading: Promise<string>) =>
  reading.then(
    (text) => `text: ${text}`,
    ({ message, details }) => details?.cause ?? message,
  )

interface Entry {
  name?: string
  /** What the archive says about the size. */
  declared?: number
  method?: number
  comment?: string
}

function archive(data: Buffer, { name = 'word/document.xml', declared, method = 8, comment = '' }: Entry = {}): Buffer {
  const packed = method === 8 ? deflateRawSync(data) : data
  const local = Buffer.alloc(30)
  local.writeUInt32LE(0x04034b50)
  local.writeUInt16LE(name.length, 26)
  const central = Buffer.alloc(46)
  central.writeUInt32LE(0x02014b50)
  central.writeUInt16LE(method, 10)
  central.writeUInt32LE(packed.length, 20)
  central.writeUInt32LE(declared ?? data.length, 24)
  central.writeUInt16LE(name.length, 28)
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50)
  end.writeUInt16LE(1, 10)
  end.writeUInt32LE(local.length + name.length + packed.length, 16)
  return Buffer.concat([local, Buffer.from(name), packed, central, Buffer.from(name), end, Buffer.from(comment)])
}

test('a letter keeps its paragraphs, tabs and breaks', async () => {
  const xml = `<w:body><w:p/><w:p><w:pPr><w:tabs/></w:pPr><w:r><w:t>Tom &amp;amp; Ann</w:t><w:tab/><w:t xml:space="preserve"> &#x1F600;
    </w:t></w:r></w:p><w:p><w:br/></w:p><w:p w:id="1"><w:r><w:t>둘째</w:t><w:br/><w:t>줄</w:t></w:r></w:p></w:body>`
  const comment = `PK\x05\x06${'x'.repeat(65_000)}`
  const expected = 'Tom &amp; Ann\t 😀\n둘째\n줄'
  expect(await textOf('docx', archive(Buffer.from(xml)))).toBe(expected)
  expect(await textOf('docx', archive(Buffer.from(xml), { method: 0, comment: comment.slice(4) }))).toBe(expected)
})

test.each<[cause: RegExp, file: Buffer]>([
  [/too small/, Buffer.from('PK')],
  [/Not a ZIP archive/, Buffer.alloc(200_000)],
  [/document.xml not found/, archive(Buffer.from('<w:t>'), { name: 'Word/document.xml' })],
  [/No text found/, archive(Buffer.from('<w:p><w:r/></w:p>'))],
  [/Unsupported ZIP compression method: 12/, archive(Buffer.from('x'), { method: 12 })],
  [/ZIP entry too large/, archive(Buffer.from('x'), { method: 0, declared: 2 ** 26 + 1 })],
  [/Cannot create a Buffer larger/, archive(Buffer.alloc(2 ** 27), { declared: 10 })],
  [/Invalid code point/, archive(Buffer.from('<w:p><w:t>&#1114112;</w:t></w:p>'))],
])('a document is refused because of %s', async (cause, file) => {
  expect(await failureOf(textOf('docx', file))).toMatch(cause)
})

const pdf = (...streams: (string | Buffer)[]) =>
  Buffer.concat(
    streams.flatMap((stream) => [Buffer.from('stream\r\n'), Buffer.from(stream), Buffer.from('\nendstream ')]),
  )

test('a PDF gives what it shows with plain strings', async () => {
  const page = `BT [(b)-20(c)] TJ (a \\)1) Tj (one\\ntwo) Tj\n(next) ' ET (outside) Tj`
  expect(await textOf('pdf', pdf(deflateSync(page), 'BT (caf\xe9\x01) Tj ET'))).toBe('one two b c next cafÃ©')
  expect(await failureOf(textOf('pdf', pdf('BT <0041> Tj (nine char) Tj ET')))).toBe('No readable text found in PDF')
})

test('a file made to stall its reader is done with at once', async () => {
  const size = 2_000_000
  const stalling = ['(', '[', '[\n', '\\', 'BT', '(a) ', '[(a)] '].map(
    (part) => `BT ${part.repeat(size / part.length)} ET`,
  )
  for (const content of stalling) {
    expect(await failureOf(textOf('pdf', pdf(deflateSync(content))))).toBe('No readable text found in PDF')
  }
  const bomb = deflateSync(Buffer.alloc(2 ** 26))
  expect(await failureOf(textOf('pdf', pdf(...Array(9).fill(bomb))))).toMatch('too large')
  expect(await failureOf(textOf('pdf', pdf(deflateSync(Buffer.alloc(2 ** 27)))))).toMatch(
    'Cannot create a Buffer larger',
  )
  expect(await failureOf(textOf('docx', archive(Buffer.alloc(2 ** 25, '<w:p><w:t '))))).toBe(
    'No text found in document',
  )
}, 180_000)

test('only finished files of text are read as text', async () => {
  expect(await textOf('md', '\ufeff# 제목\n*text*')).toBe('\ufeff# 제목\n*text*')
  // "안녕하세요" as older Korean programs write it.
  expect(await textOf('txt', Buffer.from('bec8b3e7c7cfbcbcbfe4', 'hex'))).toBe('안녕하세요')
  expect(await textOf('txt', Buffer.from('\ufeff안녕', 'utf16le'))).toBe('안녕')
  expect(await textOf('txt', Buffer.from('\x7fELF\x02\x01\x01\0\0'))).toBe('')
  await expect(extractText('/dev/zero', 'txt')).rejects.toThrow('not a file')
})

// A busy machine may leave the writer no turn while the file is read.
test('a file that grows while it is read is not taken for finished', { retry: 5 }, async () => {
  const growing = join(folder, 'growing.txt')
  writeFileSync(growing, Buffer.alloc(100_000_000, 'x'))
  const descriptor = openSync(growing, 'a')
  const timer = setInterval(() => appendFileSync(descriptor, 'more'), 1)
  await expect(extractText(growing, 'txt')).rejects.toThrow('changed while it was read')
  clearInterval(timer)
  closeSync(descriptor)
})
