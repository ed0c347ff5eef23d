import { expect, test } from 'vitest'
import { request } from '../../../desktop-stand-in/steering.ts'
import { getDatabase } from '../data/database.ts'
import { history, meetingMemos, meetingSessions } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { registerHistoryHandlers, registerUnifiedSearchHandlers } from './requests.ts'
import { createUnifiedSearchExcerpt } from './search-text.ts'
import { getUnifiedSearchService } from './unified-search-service.ts'

dataFolderPerTest()

const search = (query: string, limit?: number) => getUnifiedSearchService().search({ query, limit })

function addRecords(...texts: string[]) {
  const rows = texts.map((originalText, index) => ({
    id: originalText.slice(0, 20) + index,
    originalText,
    duration: 1,
    createdAt: index,
    updatedAt: 1,
  }))
  for (let start = 0; start < rows.length; start += 100) {
    getDatabase()
      .insert(history)
      .values(rows.slice(start, start + 100))
      .run()
  }
}

function addMeeting(id: string, startedAt: number, more: { title?: string; rawTranscript?: string; memo?: string }) {
  const times = { createdAt: 1, updatedAt: 1 }
  getDatabase()
    .insert(meetingSessions)
    .values({ id, startedAt, ...times, ...more })
    .run()
  if (more.memo) {
    const memo = { id, sessionId: id, content: more.memo, timestampMs: 65_000, createdAt: 1 }
    getDatabase().insert(meetingMemos).values(memo).run()
  }
}

test('the same hits with the search tables and without', () => {
  const texts = [
    'Quarterly 100% "plan"',
    'Äpfel plan',
    '회의 자료 정리',
    '값',
    'ㅋㅋㅋ',
    '👍🏽 plan',
    "it's a_b",
    'axb',
  ]
  addRecords(...texts, ...Array(600).fill('plan of a common kind'))
  addMeeting('m1', 5, { rawTranscript: '[00:10] hello\n[5:07][Kim] the PLAN\nplan again' })
  addMeeting('m2', 6, { memo: 'plan b' })
  const queries = [
    'plan',
    'Äpfel',
    '회의 자료',
    '값',
    'ㅋㅋㅋ',
    '👍🏽',
    'a_b',
    '0% "',
    "it's",
    'an',
    'of a',
    'nowhere',
    'pl\0n',
    "'--",
  ]
  const indexed = queries.map((query) => search(query, 50))
  getDatabase().$client.exec('DROP TRIGGER trg_meeting_memos_fts_ai; DROP TABLE meeting_memos_fts')
  expect(queries.map((query) => search(query, 50))).toEqual(indexed)
  expect(indexed.map(({ total }) => total)).toEqual([605, 1, 1, 1, 1, 1, 1, 1, 1, 605, 600, 0, 0, 0])
})

test.each([
  ['đi học', 'Đi học lúc 9 giờ.'],
  ['chị hương', 'Gửi chị Hương.'],
  ['hương lan', 'Gửi Hương Lan.'],
  ['hóa đơn', 'Cho em xin HOÁ ĐƠN nhé.'],
  ['thuý', 'Mai gặp Thúy.'],
  ['встреча', 'Встреча в три.'],
  ['елку', 'Купить Ёлку.'],
  ['duong lang', 'Số 9 Đường Láng.'],
  ['istanbul', 'Sie fliegt nach İstanbul.'],
])('%j finds %j, whatever its capitals and accents', (query, text) => {
  addRecords(text)
  expect(search(query).results.map(({ excerpt }) => excerpt)).toEqual([text])
})

test('shows where a match was found, newest first', () => {
  addRecords('a long story about the budget')
  addMeeting('m1', 5, { rawTranscript: '[00:10] hello\n[5:07][Kim] the Budget' })
  addMeeting('m2', 5, { memo: 'budget!' })
  addMeeting('m3', 9, { title: 'Budget', rawTranscript: '[00:10] hello' })
  expect(search('  budget ').results).toEqual([
    { source: 'meeting', id: 'm3', title: 'Budget', excerpt: '[00:10] hello', matchedField: 'title', occurredAt: 9 },
    {
      source: 'meeting',
      id: 'm1',
      title: null,
      excerpt: '[05:07] [Kim] the Budget',
      matchedField: 'transcript',
      occurredAt: 5,
      timestampMs: 307_000,
    },
    {
      source: 'meeting',
      id: 'm2',
      title: null,
      excerpt: '[01:05] budget!',
      matchedField: 'content',
      occurredAt: 5,
      timestampMs: 65_000,
    },
    expect.objectContaining({ source: 'record', excerpt: 'a long story about the budget', matchedField: 'content' }),
  ])
  expect([search('budget', 0), search('budget', 2.9)].map(({ results, total }) => [results.length, total])).toEqual([
    [1, 4],
    [2, 4],
  ])
})

test('words that stand nowhere side by side are found in any order', async () => {
  registerHistoryHandlers()
  addRecords('the budget is due on Friday', 'budget plan', '금요일까지 예산안 제출')
  addMeeting('m1', 5, { rawTranscript: '[00:10] hello\n[00:20] the budget\n[00:30] on friday' })
  for (const [query, meetings, record] of [
    ['friday budget', 1, 'the budget is due on Friday'],
    ['예산 금요일', 0, '금요일까지 예산안 제출'],
    ['budget plan', 0, 'budget plan'],
  ] as const) {
    const { results, total } = search(query)
    expect([total, results.at(-1)?.excerpt], query).toEqual([meetings + 1, record])
    const { data } = await request('history:search', { query, page: 0, pageSize: 5 })
    expect(data.entries, query).toMatchObject([{ originalText: record }])
  }
  expect(search('friday budget').results[0]).toMatchObject({ excerpt: '[00:20] the budget', timestampMs: 20_000 })
  expect(search('friday nowhere').total).toBe(0)
})

test('an excerpt surrounds the match', () => {
  const text = `${'a'.repeat(500)}needle${'b'.repeat(494)}`
  expect(createUnifiedSearchExcerpt(text, ['NEEDLE'])).toBe(`…${text.slice(413, 593)}…`)
  expect(createUnifiedSearchExcerpt(text, ['x'])).toBe(`${text.slice(0, 179)}…`)
  expect(createUnifiedSearchExcerpt(`${'㈜ '.repeat(200)}Ёлка${' b'.repeat(200)}`, ['елка'])).toContain('Ёлка')
  expect(createUnifiedSearchExcerpt('## a \n\n- **b** - c ', ['x'])).toBe('a b - c')
})

test('refuses malformed requests and reports a broken database', async () => {
  registerUnifiedSearchHandlers()
  const query = (argument: unknown) => request('unifiedSearch:query', argument)
  const refusal = (message: string, details?: object) => ({ success: false, error: { code: 802, message, ...details } })
  expect(await query([])).toEqual(refusal('Unified search parameters are required'))
  expect(await query({ query: 1 })).toEqual(
    refusal('Unified search query must be a string', { details: { field: 'query' } }),
  )
  for (const limit of ['5', Number.POSITIVE_INFINITY]) {
    expect(await query({ query: 'x', limit })).toEqual(
      refusal('Unified search limit must be a finite number', { details: { field: 'limit' } }),
    )
  }
  expect(await query({ query: '  ' })).toEqual({ success: true, data: { query: '', results: [], total: 0 } })
  getDatabase().$client.exec('DROP TABLE meeting_memos')
  expect(await query({ query: 'xyz' })).toEqual({
    success: false,
    error: { code: 702, message: 'Unified search failed', details: { cause: 'no such table: meeting_memos' } },
  })
})
