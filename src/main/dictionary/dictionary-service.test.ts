import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { request, surroundings } from '../../../desktop-stand-in/steering.ts'
import { getDatabase, openForUser } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getDictionaryService } from './dictionary-service.ts'
import { registerDictionaryHandlers } from './requests.ts'
import { getTranscriptGlossaryService } from './transcript-glossary-service.ts'

const folder = dataFolderPerTest()
const service = getDictionaryService()
const total = () => service.list({ page: 0, pageSize: 1 }).total

function importFile(content: string | Uint8Array, format = 'csv') {
  writeFileSync(folder.path('terms'), content)
  return service.importDictionary({ filePath: folder.path('terms'), format: format as 'csv' })
}

test('one word a category, whatever its case', async () => {
  registerDictionaryHandlers()
  const { id } = service.add({ word: 'API' })
  expect(await request('dictionary:add', { word: ' api ' })).toEqual({
    success: false,
    error: { code: 721, message: 'Duplicate word: api (existing: API)' },
  })
  service.add({ word: 'api', category: 'technical' })
  expect(service.update({ id, word: 'Api', pronunciation: ' 에이피아이 ' })).toMatchObject({ word: 'Api' })
  expect(service.update({ id, pronunciation: ' ' })).toMatchObject({ word: 'Api', pronunciation: null })
  expect(() => service.update({ id, category: 'technical' })).toThrow('Duplicate word: Api (existing: api)')
  const messageOf = async (verb: string, argument: object) =>
    (await request(`dictionary:${verb}`, { id: 'none', ...argument })).error.message
  expect(await messageOf('update', { word: ' ' })).toBe('Dictionary word is empty')
  expect(await messageOf('update', { word: 'x' })).toBe('Dictionary entry not found: none')
  expect(await messageOf('delete', {})).toBe('Dictionary entry not found: none')
  expect(service.search({ query: '%', page: 0, pageSize: 5 }).total).toBe(0)
  service.add({ word: 'Иван' })
  expect(service.search({ query: 'иван', page: 0, pageSize: 5 }).total).toBe(1)
})

test('one account’s words never reach the recogniser of the next', () => {
  service.add({ word: 'Zephyrine' })
  expect(getTranscriptGlossaryService().sttHint('')).toContain('Zephyrine')
  openForUser('ann')
  expect(getTranscriptGlossaryService().sttHint('')).not.toContain('Zephyrine')
})

test('writes the user’s terms as the user does', () => {
  const terms = [
    ['GitHub', '깃허브, 깃헙'],
    ['API', null],
    ['US$&', '유에스달러/dollar'],
    ['C++', 'sea plus plus'],
    ['리액트', '리액트 제이에스, 액트'],
    ['Weiß', 'Weiss'],
    ['Ömer', null],
    ['Figma', null],
  ] as const
  for (const [word, pronunciation] of terms) service.add({ word, pronunciation })
  // From before words were checked: it must not swallow what was said.
  getDatabase().$client.exec("INSERT INTO dictionary VALUES ('blank', ' ', 'rapid', 'user', 0, NULL, 1, 1)")
  const cases = {
    '깃허브에 올려 줘': 'GitHub에 올려 줘',
    'rapid api call, Api': 'rapid API call, API',
    'a DOLLAR, two dollars': 'a US$&, two dollars',
    'sea plus plus and c++11': 'C++ and C++11',
    '\u212Aapi 값': '\u212AAPI 값',
    '리액트 제이에스와 리액트': '리액트와 리액트',
    'open it in figma': 'open it in Figma',
    'Frau Weiss, du weißt von keinem Römer': 'Frau Weiß, du weißt von keinem Römer',
  }
  for (const [heard, written] of Object.entries(cases)) {
    expect(service.applyDictionaryCorrections(heard).text).toBe(written)
  }
  const [mostUsed] = service.search({ query: '', page: 0, pageSize: 1 }).entries
  expect(mostUsed).toMatchObject({ word: 'API', usageCount: 2, lastUsedAt: expect.any(Number) })
  // As on a full disk.
  getDatabase().$client.pragma('query_only = ON')
  expect(service.applyDictionaryCorrections('api').text).toBe('API')
})

test('a file is imported whole or refused', async () => {
  const pushed = vi.spyOn(syncQueue, 'pushOne')
  expect(await importFile('\uFEFFword\r\nVyra\r\nVyra\r\nvyra\r\n \r\n""x\r\n')).toEqual({
    imported: 2,
    skipped: 2,
    errors: 0,
  })
  expect(pushed).toHaveBeenCalledTimes(2)
  const refused: [string | Uint8Array, string, RegExp][] = [
    ['wort\nx', 'csv', /^Invalid dictionary file: missing "word" column$/],
    ['{"entries":[{"word":"a"},{"wo', 'json', /^Invalid dictionary file: /],
    ['{"entries":[]}', 'json', /^No entries in the dictionary file$/],
    ['x', 'xml', /^Unsupported dictionary format: xml$/],
  ]
  for (const [content, format, message] of refused) await expect(importFile(content, format)).rejects.toThrow(message)
  expect(total()).toBe(2)

  const rows = Array.from({ length: 100_000 }, (_, index) => `term ${index}`)
  getDatabase().$client.exec(`CREATE TRIGGER full BEFORE INSERT ON dictionary WHEN new.word = 'term 90000'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`)
  await expect(importFile(['word', ...rows].join('\n'))).rejects.toThrow('disk full')
  expect(total()).toBe(2)
  getDatabase().$client.exec('DROP TRIGGER full')
  expect(await importFile(['word', ...rows].join('\n'))).toMatchObject({ imported: 100_000 })
})

test.each([
  ['its own', '\ufeffWord,Pronunciation\r\n회의,모임\r\n'],
  ['semicolons', 'sep=;\r\nWORD;Pronunciation;\r\n"회의";모임;\r\n'],
  // "회의" and "모임" as Windows in Korea writes them.
  ['an older encoding', Buffer.from('Word;Pronunciation\r\n\xc8\xb8\xc0\xc7;\xb8\xf0\xc0\xd3\r\n', 'latin1')],
  ['"Unicode text"', Buffer.from('\ufeffWord\tPronunciation\r\n회의\t모임\r\n', 'utf16le')],
])('a spreadsheet is imported as it is saved with %s', async (_, content) => {
  expect(await importFile(content)).toEqual({ imported: 1, skipped: 0, errors: 0 })
  expect(service.list({ page: 0, pageSize: 5 }).entries).toMatchObject([{ word: '회의', pronunciation: '모임' }])
})

test('exports to the chosen file, one dialog at a time', async () => {
  registerDictionaryHandlers()
  service.add({ word: 'API' })
  const cancelled = {
    success: false,
    error: { code: 723, message: 'Export cancelled', reason: { key: 'error.cancelled' } },
  }
  const exports = [1, 2].map(() => request('dictionary:export', { format: 'json' }))
  expect(await Promise.all(exports)).toEqual([cancelled, cancelled])
  surroundings.saveDialogAnswer = { canceled: false, filePath: folder.path('out.json') }
  expect(await request('dictionary:export', { format: 'json' })).toEqual({
    success: true,
    data: folder.path('out.json'),
  })
  expect(JSON.parse(readFileSync(folder.path('out.json'), 'utf8')).entries).toMatchObject([{ word: 'API' }])
  const nothing = { success: true, data: { imported: 0, skipped: 0, errors: 0 } }
  expect(await request('dictionary:import', { filePath: '', format: 'json' })).toEqual(nothing)
})
