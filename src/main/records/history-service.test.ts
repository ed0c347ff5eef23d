import { truncateSync, writeFileSync } from 'node:fs'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { request } from '../../../desktop-stand-in/steering.ts'
import { getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getLlmGateway } from '../language/llm-gateway.ts'
import { getHistoryService } from './history-service.ts'
import { computeStreakDays } from './history-stats.ts'
import { getMemoService } from './memo-service.ts'
import { registerHistoryHandlers } from './requests.ts'

const folder = dataFolderPerTest()

const service = getHistoryService()
const generate = vi.spyOn(getLlmGateway(), 'generate').mockRejectedValue(new Error('no model'))
const add = (originalText: string, more = {}) => service.create({ originalText, duration: 1, ...more })
const textsOf = (page: { entries: { originalText: string }[] }) =>
  page.entries.map((entry) => entry.originalText).sort()

test('an entry is kept although its totals can’t be', () => {
  const pushed = vi.spyOn(syncQueue, 'pushOne')
  getDatabase().$client.exec('DROP TABLE stats')
  const entry = add('hello', { audioLocalPath: '/a.wav', wordCount: 1 })
  expect(service.getById(entry.id)).toMatchObject({ originalText: 'hello', mode: 'dictation', isFavorite: false })
  expect(pushed.mock.calls).toEqual([
    ['history', entry.id, []],
    ['history_audio', entry.id],
  ])
})

test('an entry that can’t be committed isn’t reported as kept', () => {
  getDatabase().$client.exec(`CREATE TABLE late (id REFERENCES stats (id) DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER late AFTER INSERT ON history BEGIN INSERT INTO late VALUES (9); END`)
  expect(() => add('lost')).toThrow('FOREIGN KEY constraint failed')
})

test('what a user types is looked for as it stands', () => {
  const texts = [
    '100% sure',
    '100 sure',
    'a_b',
    'axb',
    'c\\d',
    'say "hi"',
    "it's",
    '값이 맞다',
    'ㅋㅋㅋ',
    'ok 👍🏽',
    'Äpfel abc',
  ]
  for (const text of texts) add(text)
  const cases: Record<string, string[]> = {
    '100%': ['100% sure'],
    a_b: ['a_b'],
    'c\\d': ['c\\d'],
    '"': ['say "hi"'],
    "'": ["it's"],
    값: ['값이 맞다'],
    ㅋ: ['ㅋㅋㅋ'],
    '👍': ['ok 👍🏽'],
    ABC: ['Äpfel abc'],
    äpfel: ['Äpfel abc'],
  }
  for (const [search, found] of Object.entries(cases)) {
    expect(textsOf(service.list({ search: ` ${search} ` })), search).toEqual(found)
    expect(textsOf(service.search({ query: search, page: 0, pageSize: 9 })), search).toEqual(found)
  }

  // As when the whole text of a long record is pasted.
  const long = 'A 값_'.repeat(10_000)
  add(long)
  expect(service.list({ search: long.toLowerCase() }).total).toBe(1)
  expect(service.list({ search: long.replaceAll('_', 'x') }).total).toBe(0)
})

test('pages and filters', () => {
  const tagged = add('command', { mode: 'command', isFavorite: true })
  add('translate', { mode: 'translate' })
  add('file', { mode: 'file-transcription' })
  getMemoService().addTag(tagged.id, 'Big  Plan')
  expect(textsOf(service.list({ mode: 'commandTranslate' }))).toEqual(['command', 'translate'])
  expect(textsOf(service.list({ mode: 'file' }))).toEqual(['file'])
  expect(textsOf(service.list({ mode: ' all ', isFavorite: false }))).toEqual(['file', 'translate'])
  expect(textsOf(service.list({ tag: ' BIG plan ' }))).toEqual(['command'])
  expect(service.getAll({ page: -3, pageSize: 0 })).toMatchObject({ page: 0, pageSize: 1, total: 3, totalPages: 3 })
  expect(service.getAll({ beforeCreatedAt: 1 })).toMatchObject({ pageSize: 50, total: 0, totalPages: 0 })
})

test('what a command made of a dictation is found among the commands, a polished text is not', () => {
  add('see you at ten', { polishedText: 'See you at ten.' })
  add('내일 열 시에 봐요', { polishedText: 'See you tomorrow at ten.' })
  expect(textsOf(service.list({ mode: 'commandTranslate' }))).toEqual(['내일 열 시에 봐요'])
})

test('an edit changes what it names', () => {
  const { id } = add('one two three', { wordCount: 3, polishedText: 'One, two' })
  expect(service.update({ id, title: ' Title ' })).toMatchObject({ title: 'Title', wordCount: 3 })
  expect(service.update({ id, polishedText: '' })).toMatchObject({ title: 'Title', wordCount: 0 })
  expect(service.update({ id, polishedText: null })).toMatchObject({ polishedText: null, wordCount: 3 })
  expect(service.update({ id, title: '  ' })).toMatchObject({ title: null, originalText: 'one two three' })
  expect(service.update({ id: 'none', title: 'x' })).toBeUndefined()
})

test('the statistics count completed entries, by days of this machine', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  for (const [day, status] of [
    ['12', 'completed'],
    ['13', 'completed'],
    ['14', 'error'],
    ['14', 'completed'],
    ['10', 'completed'],
  ]) {
    vi.setSystemTime(new Date(`2024-03-${day}T00:00:30`))
    add('x', { status, wordCount: 2 })
  }
  vi.setSystemTime(new Date('2024-03-14T23:59:00'))
  const today = { todayRecordingTimeMs: 1000, todayWordCount: 2, todaySessionCount: 1 }
  const total = { totalRecordingTimeMs: 4000, totalWordCount: 8, totalSessionCount: 4 }
  expect(service.getStats()).toEqual({ ...total, ...today, streakDays: 3 })
  vi.setSystemTime(new Date('2024-03-15T08:00:00'))
  expect(service.getStats()).toMatchObject({ todaySessionCount: 0, streakDays: 3 })
  // Made while the clock was wrong.
  vi.setSystemTime(new Date('2030-01-01T08:00:00'))
  add('x')
  vi.setSystemTime(new Date('2024-03-15T08:00:00'))
  expect(service.getStats().streakDays).toBe(3)
  vi.useRealTimers()
  expect(computeStreakDays(['2024-03-12'], new Date('2024-03-14T08:00:00'))).toBe(0)
})

test('a model names an entry, unless the user was faster or the entry is gone', async () => {
  const reply = (text: string) => generate.mockResolvedValueOnce({ text })
  const titleOf = async (text: string, meanwhile: (id: string) => void = () => {}) => {
    generate.mockClear()
    const { id } = add(text)
    await vi.waitFor(() => expect(generate).toHaveBeenCalled())
    const title = service.generateTitle(id)
    meanwhile(id)
    return [await title, service.getById(id)?.title]
  }
  generate.mockRejectedValueOnce(new Error('busy'))
  reply('**Weekly** plan\n')
  expect(await titleOf('a text of some length')).toEqual(['Weekly plan', 'Weekly plan'])

  generate.mockRejectedValueOnce(new Error('busy'))
  reply('x'.repeat(120))
  const edited = await titleOf('a text of some length', (id) => service.update({ id, title: 'Mine' }))
  expect(edited).toEqual([undefined, 'Mine'])

  generate.mockClear()
  expect(await service.generateTitle(add('too short').id)).toBeUndefined()
  expect(generate).not.toHaveBeenCalled()
})

test('requests on entries that aren’t there', async () => {
  registerHistoryHandlers()
  const missing = { success: false, error: { code: 710, message: 'History entry not found: x' } }
  for (const verb of ['update', 'delete', 'setFavorite', 'getAudio']) {
    expect(await request(`history:${verb}`, { id: 'x' }), verb).toEqual(missing)
  }
  expect(await request('history:getById', { id: 'x' })).toEqual({ success: true })
  const { id } = add('x', { isFavorite: true })
  expect(await request('history:setFavorite', { id, isFavorite: 'true' })).toMatchObject({
    data: { isFavorite: false },
  })
  expect(await request('history:getAudio', { id })).toEqual({ success: true })
})

test('a transcribed file of any size can be played', async () => {
  registerHistoryHandlers()
  const path = folder.path('a 100% video.mp4')
  writeFileSync(path, 'x')
  const { id } = add('x', { audioLocalPath: path })
  const source = async () => (await request('history:getAudio', { id })).data
  expect(await source()).toMatchObject({ kind: 'local', mimeType: 'video/mp4' })
  truncateSync(path, 104_857_601)
  expect(await source()).toEqual({ kind: 'remote', url: pathToFileURL(path).href })
})
