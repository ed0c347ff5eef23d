import { expect, test } from 'vitest'
import { parseDictionaryFile, serializeDictionary, toDictionaryImportRow } from './file-codec.ts'
import type { DictionaryEntry, DictionaryFormat } from './types.ts'

const entry = (word: string, more: Partial<DictionaryEntry> = {}): DictionaryEntry => ({
  id: 'x',
  word,
  pronunciation: null,
  category: 'technical',
  usageCount: 3,
  lastUsedAt: null,
  createdAt: 10,
  updatedAt: 20,
  ...more,
})

test.each<DictionaryFormat>(['csv', 'json'])('what is written as %s reads back', (format) => {
  const entries = [entry('API'), entry('a "b",\r\nc', { pronunciation: '깃허브, 깃헙' }), entry('👍')]
  const text = serializeDictionary(entries, format)
  const rows = parseDictionaryFile(text, format).map((record) => toDictionaryImportRow(record, 1))
  expect(rows).toEqual(entries.map(({ id: _, ...value }) => ({ ok: true, value })))
  expect(parseDictionaryFile(serializeDictionary([], format), format)).toEqual([])
})

test('a spreadsheet gets no formulas', () => {
  const words = ['=1+1', '+x', '-x', '@x', 'x=1', '=A1,"B"']
  const lines = serializeDictionary(
    words.map((word) => entry(word)),
    'csv',
  ).split('\r\n')
  expect(lines.slice(1, -1).map((line) => line.replace(',,technical,3,10,20', ''))).toEqual([
    "'=1+1",
    "'+x",
    "'-x",
    "'@x",
    'x=1',
    '"\'=A1,""B"""',
  ])
  expect(lines[0]).toBe('\uFEFFword,pronunciation,category,usageCount,createdAt,updatedAt')
})

test('files from elsewhere', () => {
  const csv = (text: string) => parseDictionaryFile(text, 'csv')
  expect(csv('\uFEFF word ,note\n\n a"b",c,d\r , \r\nlast')).toEqual([
    { word: ' ab', note: 'c' },
    { word: 'last', note: '' },
  ])
  expect(csv('word\n"cut off,\nhere')).toEqual([{ word: 'cut off,\nhere' }])
  expect(() => csv(' \n')).toThrow('empty CSV')
  expect(() => csv('words\nx')).toThrow('missing "word" column')
  expect(parseDictionaryFile('[{"word":"a"},5,null,[],{}]', 'json')).toEqual([{ word: 'a' }, {}])
  for (const text of ['5', 'null', '{"entries":{}}', '{"entries":[{"wo', '\uFEFF[]']) {
    expect(() => parseDictionaryFile(text, 'json'), text).toThrow()
  }
})

test('a record becomes an entry with what it has', () => {
  const defaults = {
    pronunciation: null,
    category: 'user',
    usageCount: 0,
    lastUsedAt: null,
    createdAt: 7,
    updatedAt: 7,
  }
  const cases: [object, object | string][] = [
    [{ word: ' a ' }, defaults],
    [
      { word: 'a', category: 'auto', usage_count: 3.7, updated_at: ' 5 ' },
      { category: 'auto', usageCount: 3, updatedAt: 5 },
    ],
    [
      { word: 'a', created_at: 4, usageCount: '0x10', lastUsedAt: 1e300 },
      { createdAt: 4, updatedAt: 4, usageCount: 0 },
    ],
    [{ word: 12 }, 'empty-word'],
    [{ word: '👍'.repeat(120) }, defaults],
    [{ word: '👍'.repeat(121) }, 'too-long'],
  ]
  for (const [record, expected] of cases) {
    const row = toDictionaryImportRow(record as never, 7)
    if (typeof expected === 'string') expect(row).toMatchObject({ problem: { reason: expected } })
    else expect(row).toMatchObject({ value: { ...defaults, ...expected } })
  }
})
