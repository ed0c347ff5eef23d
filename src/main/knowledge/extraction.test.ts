import { appendFileSync, closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { deflateRawSync, deflateSync } from 'node:zlib'
import { afterAll, expect, test } from 'vitest'
import { ErrorCode } from '../../shared/errors.ts'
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

const made = (file: string) => extractText(join(import.meta.dirname, 'testing', file), extname(file).slice(1) as 'pdf')

test.each([
  ['letter.docx', '한빛 주식회사\n서울시 종로구 세종대로 12\n보내는 사람: 김하늘 팀장\n새 사무실의'],
  ['letter.docx', '\n주차\t지하 2층, 한 달 8만 원'],
  ['office.pdf', '원룸 임대차 계약서\n반려동물은 키울 수 없다. 월세는 다섯째 날까지 보낸다.'],
  ['browser.pdf', 'machine\nAVAILABLE to everyone. When the\nlight blinks'],
  ['browser.pdf', '원두는 매주 화요일에 새로 채웁니다.'],
  ['form.pdf', 'Lake: Whinfell Tarn\nThe permit'],
  ['named-font.pdf', '친구가 내 차를 운전하다 난 사고는 임시 운전자 특약이 있어야 보상합니다.'],
])('%s, as another program made it, is read as it looks', async (file, text) => {
  expect(await made(file)).toContain(text)
})

test('Word files say things once, as they stand in the end', async () => {
  const text = (words: string) => `<w:r><w:t xml:space="preserve">${words}</w:t></w:r>`
  const box = `<w:txbxContent><w:p>${text('box')}</w:p></w:txbxContent>`
  const xml = `<w:body><w:p><w:pPr><w:tabs><w:tab w:pos="1"/></w:tabs></w:pPr>${text('Tom &amp;amp; Ann ')}
    <w:r><w:br w:type="page"/><w:t>&#x1F600;</w:t></w:r></w:p><w:p/>
    <w:p><w:moveFrom>${text('moved')}</w:moveFrom><w:ins>${text('new')}</w:ins><w:moveTo>${text(' moved')}</w:moveTo></w:p>
    <w:p>${text('before')}<mc:AlternateContent><mc:Choice>${box}</mc:Choice><mc:Fallback>${box}</mc:Fallback></mc:AlternateContent>
    ${text(' after')}<mc:AlternateContent><mc:Choice><a/></mc:Choice><mc:Fallback>${text(' 🙂')}</mc:Fallback></mc:AlternateContent></w:p></w:body>`
  const expected = 'Tom &amp; Ann \n😀\nnew moved\nbox\nbefore after 🙂'
  expect(await textOf('docx', archive(Buffer.from(xml)))).toBe(expected)
  const comment = 'x'.repeat(65_000)
  expect(await textOf('docx', archive(Buffer.from(xml), { method: 0, comment }))).toBe(expected)
})

test.each<[cause: RegExp, file: Buffer]>([
  [/too small/, Buffer.from('PK')],
  [/Not a ZIP archive/, Buffer.alloc(200_000)],
  [/document.xml not found/, archive(Buffer.from('<w:t>'), { name: 'Word/document.xml' })],
  [/No text found/, archive(Buffer.from('<w:p><w:r/></w:p>'))],
  [/Unsupported ZIP compression method: 12/, archive(Buffer.from('x'), { method: 12 })],
  [/ZIP entry too large/, archive(Buffer.from('x'), { method: 0, declared: 2 ** 26 + 1 })],
  [/Cannot create a Buffer larger/, archive(Buffer.alloc(2 ** 27), { declared: 10 })],
])('a document is refused because of %s', async (cause, file) => {
  expect(await failureOf(textOf('docx', file))).toMatch(cause)
})

/** Pages that show what `content` says, which is packed. */
function pdf(content: Buffer, pages = 1): Buffer {
  const kids = Array.from({ length: pages }, (_, index) => `${index + 6} 0 R`)
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Kids[${kids.join(' ')}]/Count ${pages}>>`,
    `<</Length ${content.length}/Filter/FlateDecode>>stream\n${content.toString('latin1')}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    // Doesn't say which letters it shows.
    '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>]>>',
    ...kids.map(
      () => '<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 3 0 R/Resources<</Font<</F 4 0 R/G 5 0 R>>>>>>',
    ),
  ]
  const body = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join('')
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Root 1 0 R>>`, 'latin1')
}

test('a document that nobody can read says why', async () => {
  const reasonFor = (reading: Promise<string>) => reading.catch(({ code, reason }) => [code, reason.key])
  const { RAGUnsupportedFormat: code } = ErrorCode
  const showing = (text: string, pages?: number) => pdf(deflateSync(`BT ${text} Tj ET`), pages)
  const unnamedLetters = showing(`/G 12 Tf <${'000100020003000400050021'.repeat(3)}>`)
  for (const file of [showing('/F 12 Tf (nine char)'), showing('/F 12 Tf (Scanned with a phone)', 2), unnamedLetters]) {
    expect(await reasonFor(textOf('pdf', file))).toEqual([code, 'knowledge.error.scanned'])
  }
  expect(await reasonFor(made('locked.pdf'))).toEqual([code, 'knowledge.error.locked'])
  const lockedWord = Buffer.from('EncryptedPackage', 'utf16le')
  expect(await reasonFor(textOf('docx', lockedWord))).toEqual([code, 'knowledge.error.locked'])
  expect(await reasonFor(textOf('pdf', 'no PDF at all'))).toEqual([code, 'knowledge.error.noText'])
})

test('a file made to fill the memory is given up in time', async () => {
  const path = join(folder, 'bomb.pdf')
  writeFileSync(path, pdf(deflateSync(Buffer.alloc(2 ** 28), { level: 1 })))
  await expect(extractText(path, 'pdf', 2 ** 27)).rejects.toMatchObject({
    details: { cause: 'Reading the file took too much memory' },
    reason: { key: 'error.fileTooLarge' },
  })
})

test.each([
  ['UTF-8', Buffer.from('\ufeff# 제목\n*text*'), '# 제목\n*text*'],
  ['Markdown with a picture in it', Buffer.from('[sun]: <data:image/png;base64,iVBORw0/Kg+o=>'), '[sun]: <>'],
  [
    'UTF-8 with a bad byte',
    Buffer.concat([Buffer.from('계약서는 서랍에 있다'), Buffer.of(0xff)]),
    '계약서는 서랍에 있다\ufffd',
  ],
  ['UTF-8 cut inside a letter', Buffer.from('계약서는 서랍에 있다').subarray(0, -1), '계약서는 서랍에 있\ufffd'],
  ['a few words of older Korean programs', Buffer.from('bec8b3e7c7cfbcbcbfe4', 'hex'), '안녕하세요'],
  ['UTF-16', Buffer.from('\ufeff안녕', 'utf16le'), '안녕'],
  ['UTF-16 the other way round', Buffer.from('\ufeff안녕', 'utf16le').swap16(), '안녕'],
  ['a few words of older Japanese programs', Buffer.from('8cae82cd8ef39574', 'hex'), '鍵は受付'],
  ['an older western encoding', Buffer.from('Äpfel und Nüsse', 'latin1'), 'Äpfel und Nüsse'],
  ['a program', Buffer.from('\x7fELF\x02\x01\x01\0\0'), ''],
])('%s is read as such', async (_, file, text) => {
  expect(await textOf('txt', file)).toBe(text)
})

test('only files are read', async () => {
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
