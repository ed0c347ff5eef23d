import { randomUUID } from 'node:crypto'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { embed } from '../../../outside/model-server/answers.ts'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import type { RagDocument } from '../../shared/knowledge/knowledge-state.ts'
import { getDatabase, openForUser, openLocal } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { finishDocumentRemovals } from './chunk-store.ts'
import { OllamaEmbeddingAdapter } from './embeddings.ts'
import { extractText } from './extraction.ts'
import { RAGService } from './rag-service.ts'

const folder = dataFolderPerTest()
let models: ModelServer
let service: RAGService
const notify = vi.fn()
/** Holds up the reading of files until it is resolved. */
let reading: Promise<unknown>
const generate = vi.fn(async (_question: string, _options: { systemPrompt?: string } = {}) => ({ text: ' Done. ' }))

beforeAll(async () => {
  models = await startModelServer()
})
afterAll(() => models.close())
beforeEach(() => {
  initInMemoryConfig({ ollamaServerUrl: models.url })
  reading = Promise.resolve()
  notify.mockClear()
  service = new RAGService({
    notify,
    answerer: () => ({ generate }),
    extractText: async (...order) => {
      await reading
      return extractText(...order)
    },
    yieldMs: 0,
  })
})
afterEach(() => idle())

const GARDEN = 'Tomatoes want a warm and sunny bed in the garden. Water them early in the morning.'
const TRAINS = 'The night train to Vienna leaves at nine. Seats are booked at the station counter.'
const RENT = '월세는 매달 다섯째 날까지 집주인의 계좌로 보내야 합니다. 늦으면 연체료가 붙습니다.'

const idle = () => vi.waitFor(() => expect(service.state).toBe('idle'))
const write = (name: string, text: string) => {
  const path = folder.path(name)
  writeFileSync(path, text)
  return path
}
async function add(name: string, text: string): Promise<RagDocument> {
  const document = await service.addDocument(write(name, text))
  await idle()
  return document
}
const chunkCount = () => service.getStateInfo().totalChunks
const notices = (name: string) => notify.mock.calls.filter(([channel]) => channel === `rag:${name}`).length
const remote = (chunks: string[], id: string = randomUUID()) =>
  ({ id, fileName: 'Elsewhere.md', fileType: 'md', addedAt: 5, chunks }) as const

test('a question is answered from the passages closest to it', async () => {
  await add('garden.md', GARDEN)
  await add('trains.txt', `${TRAINS}\n${'Nothing of interest is said on this line. '.repeat(40)}`)
  await add('rent.txt', RENT)
  await add('rent again.txt', RENT)
  expect(service.getDocuments().map(({ indexed, chunkCount }) => [indexed, chunkCount])).toEqual([
    [true, 1],
    [true, 4],
    [true, 1],
    [true, 1],
  ])
  for (const [question, source] of [
    ['When does the train to Vienna leave?', 'trains.txt'],
    ['How do I water tomatoes?', 'garden.md'],
    ['월세는 언제까지 내야 하나요?', 'rent.txt'],
  ] as const) {
    const { results, answer } = await service.query(question)
    expect(results[0]?.fileName).toBe(source)
    expect(answer).toBe('Done.')
    expect(generate.mock.lastCall?.[1]?.systemPrompt).toContain(`Documents:\n[1] (${source})\n${results[0]?.content}`)
    expect(generate.mock.lastCall?.[1]?.systemPrompt).toMatch(/Today is \w+day, /)
  }
})

test('a file without text leaves nothing behind', async () => {
  const attempt = (name: string, text: string) => service.addDocument(write(name, text))
  await expect(attempt('table.csv', GARDEN)).rejects.toThrow('Unsupported format: .csv.')
  await expect(attempt('short.txt', 'nineteen letters ab')).rejects.toThrow('No readable text content')
  await expect(service.addDocument(folder.path('missing.txt'))).rejects.toThrow('Text extraction failed: ENOENT')
  await expect(service.query('anything')).rejects.toThrow('No indexed chunks')
  expect(service.getStateInfo()).toEqual({ state: 'idle', documentCount: 0, totalChunks: 0 })
})

test('a document waits for its model, keeps what could be embedded, and gets the rest later', async () => {
  models.plan('/api/tags', { status: 500 })
  await add('long.txt', `${GARDEN}\n`.repeat(20))
  expect(notify.mock.calls.map(([channel]) => channel)).toEqual(['rag:indexFailed', 'rag:indexComplete'])
  expect(notify.mock.calls[0]?.[1].message).toContain(`not reachable at ${models.url}: HTTP 500`)

  models.plan('/api/embed', {}, { status: 500 })
  models.plan('/api/tags', { status: 500 })
  await expect(service.query('garden')).rejects.toThrow('not reachable')
  expect(service.getDocuments()[0]).toMatchObject({ indexed: false, indexedAt: null })
  await vi.waitFor(() => expect(service.getDocuments()[0]).toMatchObject({ indexed: true, chunkCount: 4 }))
  await vi.waitFor(async () => {
    service.getDocuments()
    expect((await service.query('garden')).results).toHaveLength(4)
  })
})

test('a removed document never comes back', async () => {
  const { id } = await add('garden.md', GARDEN)
  const pushed = vi.spyOn(syncQueue, 'pushOne')

  let read = () => {}
  reading = new Promise<void>((resolve) => (read = resolve))
  const reindexing = service.reindex(id)
  service.removeDocument(id)
  read()
  await expect(reindexing).rejects.toThrow('Document not found')
  expect(pushed).not.toHaveBeenCalled()
  expect(chunkCount()).toBe(0)

  // The same document arrives again while an embedding of its first copy is still on its way.
  const [first, rent] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  models.plan('/api/embed', { after: first.promise })
  const long = [GARDEN, TRAINS]
  service.applyRemoteDocument(remote(long, id))
  await vi.waitFor(() => expect(models.requests.at(-1)?.path).toBe('/api/embed'))
  service.removeRemote(id)
  service.applyRemoteDocument(remote([RENT], id))
  first.resolve()
  await idle()
  expect(service.getDocuments()).toMatchObject([{ id, indexed: true, chunkCount: 1 }])
  expect((await service.query('월세')).results.map(({ content }) => content)).toEqual([RENT])

  models.plan('/api/embed', { after: rent.promise })
  const asking = service.query('rent')
  await vi.waitFor(() => expect(models.requests.at(-1)?.body.input).toMatch(/rent$/))
  service.removeDocument(id)
  rent.resolve()
  expect((await asking).results).toEqual([])
})

test('the passages of a removed document are cleared from the file, also after the program was killed meanwhile', async () => {
  const { $client } = getDatabase()
  const left = () => {
    const found = ['rag_chunks', 'rag_vectors'].flatMap((table) =>
      $client.prepare(`SELECT DISTINCT document_id FROM ${table}`).pluck().all(),
    )
    return [...found, ...$client.prepare('SELECT words FROM rag_words').pluck().all()]
  }
  const kept = await add('garden.md', GARDEN)
  const removed = await add('trains.txt', `${TRAINS}\n`.repeat(20))
  service.removeDocument(removed.id)
  expect(chunkCount()).toBe(1)
  await vi.waitFor(() => expect(left()).toEqual([kept.id, kept.id, expect.stringContaining('tomatoes')]))

  $client.prepare('DELETE FROM rag_documents').run()
  finishDocumentRemovals()
  await vi.waitFor(() => expect(left()).toEqual([]))
})

test('nothing of one account reaches another', async () => {
  await add('garden.md', GARDEN)
  models.plan('/api/embed', { firstTokenDelayMs: 100 })
  const asking = expect(service.query('garden')).rejects.toThrow('Account changed')
  const adding = expect(service.addDocument(write('trains.txt', TRAINS))).rejects.toThrow('Account changed')
  openForUser('ann')
  await Promise.all([asking, adding])
  expect(service.getStateInfo()).toMatchObject({ documentCount: 0 })
  await expect(service.query('garden')).rejects.toThrow('No indexed chunks')

  openLocal()
  models.plan('/api/embed', { firstTokenDelayMs: 100 })
  const { id } = await service.addDocument(write('rent.txt', RENT))
  openForUser('ann')
  await idle()
  openLocal()
  expect(service.getDocuments().map(({ indexed }) => indexed)).toEqual([true, false])
  await service.reindex(id)
  expect(service.getDocuments()[1]?.indexed).toBe(true)
})

test('a document from another device replaces only what differs', async () => {
  const pushed = vi.spyOn(syncQueue, 'pushOne').mockClear()
  const first = remote([GARDEN, ' ', TRAINS])
  expect(service.applyRemoteDocument(first)).toBe(true)
  await idle()
  expect(service.applyRemoteDocument({ ...first, fileName: 'New title' })).toBe(false)
  expect(service.applyRemoteDocument({ ...first, chunks: [' '] })).toBe(false)
  expect(service.applyRemoteDocument({ ...first, fileName: 'New title', chunks: [RENT] })).toBe(true)
  await idle()
  expect(service.getDocuments()).toMatchObject([
    { fileName: 'Elsewhere.md', filePath: '', chunkCount: 1, indexed: true },
  ])
  expect(service.getStoredChunks(first.id)).toEqual([RENT])
  expect(pushed).not.toHaveBeenCalled()
})

test('a newer run takes over, and a document whose file is gone is embedded from what is stored', async () => {
  let finishFirst = (_vector: number[]) => {}
  const embed = vi.spyOn(OllamaEmbeddingAdapter.prototype, 'embed')
  embed.mockReturnValueOnce(new Promise((resolve) => (finishFirst = resolve)))
  const { id } = await service.addDocument(write('garden.md', GARDEN))
  await vi.waitFor(() => expect(embed).toHaveBeenCalledOnce())
  writeFileSync(folder.path('garden.md'), TRAINS)
  await service.reindex(id)
  finishFirst([1])
  await idle()
  expect(notices('indexComplete')).toBe(1)
  expect(service.getStoredChunks(id)).toEqual([TRAINS])

  rmSync(folder.path('garden.md'))
  const before = models.requests.length
  await service.reindex(id)
  expect(models.requests.slice(before).map(({ path }) => path)).toEqual(['/api/tags', '/api/embed'])
})

test('vectors of early versions answer until the model of today has made new ones', async () => {
  const { id } = await add('garden.md', GARDEN)
  const { $client } = getDatabase()
  const early = JSON.stringify(embed(GARDEN))
  const insert = $client.prepare('INSERT INTO rag_chunks VALUES (?, ?, ?, ?, ?, 1)')
  const rows: [string, Buffer | null][] = [
    [early, null],
    [early, Buffer.alloc(6)],
    ['', Buffer.alloc(6)],
    ['[1,', null],
    ['[]', null],
    ['["1"]', null],
  ]
  for (const [index, [json, blob]] of rows.entries()) insert.run(`c${index}`, id, `row ${index}`, json, blob)
  openForUser('ann')
  openLocal()
  const { results } = await service.query(GARDEN)
  expect(results.map(({ content }) => content)).toEqual([GARDEN, 'row 0', 'row 1'])
  for (const { similarity } of results) expect(similarity).toBeCloseTo(1, 5)

  service.getDocuments()
  await vi.waitFor(() => expect(notices('indexComplete')).toBe(2))
  const made = getDatabase().$client.prepare('SELECT model, count(*) FROM rag_vectors GROUP BY model').raw()
  expect(made.all()).toEqual([['embeddinggemma', 7]])
  expect((await service.query('row 5')).results[0]?.content).toBe('row 5')
})

const EARLIER = { status: 203, reply: JSON.stringify({ models: [{ name: 'nomic-embed-text:latest' }] }) }

test('a document stays as it was when the server stops while it gets better vectors', async () => {
  models.plan('/api/tags', EARLIER)
  await add('garden.md', GARDEN)
  notify.mockClear()
  const before = models.requests.length
  models.plan('/api/tags', {}, { status: 500 })
  service.getDocuments()
  await vi.waitFor(() => expect(models.requests.length).toBe(before + 2))
  await idle()
  const indexed = getDatabase().$client.prepare('SELECT indexed FROM rag_documents').pluck().all()
  expect([indexed, notices('indexFailed')]).toEqual([[1], 0])
})

test('who has only the earlier model keeps it, until a better one is there', async () => {
  const before = models.requests.length
  models.plan('/api/tags', EARLIER)
  await add('garden.md', GARDEN)
  await add('rent.txt', RENT)
  const asked = () =>
    models.requests
      .slice(before)
      .filter(({ path }) => path === '/api/embed')
      .map(({ body }) => body.input)
  expect(asked()).toEqual(expect.arrayContaining([`search_document: ${GARDEN}`, `title: none | text: ${RENT}`]))
  const first = async (question: string) => (await service.query(question)).results[0]?.fileName
  expect([await first('Who waters tomatoes?'), await first('월세는 언제 내나요?')]).toEqual(['garden.md', 'rent.txt'])
  service.getDocuments()
  await vi.waitFor(() => expect(asked()).toContain(`title: none | text: ${GARDEN}`))
  await idle()
  expect(await first('Who waters tomatoes?')).toBe('garden.md')
})

test.each([
  ['letter.docx', '출입 카드는 언제 나누어 주나요?', '월요일 아침 안내 데스크'],
  ['letter.docx', '주차는 한 달에 얼마인가요?', '8만 원'],
  ['office.pdf', '집에서 반려동물을 키워도 되나요?', '키울 수 없다'],
  ['browser.pdf', 'What does the orange light of the coffee machine mean?', 'fill the water'],
  ['named-font.pdf', '친구가 내 차를 운전해도 되나요?', '임시 운전자 특약'],
])('%s answers: %s', async (file, question, answer) => {
  for (const text of [GARDEN, TRAINS, RENT]) await add(`${text.slice(0, 5)}.txt`, `${text}\n`.repeat(20))
  await service.addDocument(join(import.meta.dirname, 'testing', file))
  await idle()
  const { results } = await service.query(question)
  expect(results.find(({ fileName }) => fileName === file)?.content).toContain(answer)
})

test('whether the passages hold an answer is for the model to say', async () => {
  for (const text of [GARDEN, TRAINS, RENT]) await add(`${text.slice(0, 5)}.txt`, `${text}\n`.repeat(20))
  for (const question of ['What is this about?', '이 문서의 핵심을 요약해 줘', 'Kubernetes ingress?']) {
    const { results, answer } = await service.query(question)
    expect([results.length, answer]).toEqual([5, 'Done.'])
  }
})

test('a word finds its passage where the embedding model can tell nothing', async () => {
  vi.spyOn(OllamaEmbeddingAdapter.prototype, 'embed').mockResolvedValue([1])
  for (const text of [GARDEN, TRAINS, RENT]) await add(`${text.slice(0, 5)}.txt`, text)
  const first = async (question: string) => (await service.query(question)).results[0]?.content
  expect([await first('Vienna?'), await first('연체료')]).toEqual([TRAINS, RENT])
})
