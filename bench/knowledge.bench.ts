import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { deflateSync } from 'node:zlib'
import { app } from 'electron'
import { closeCurrent, getDatabase, openLocal } from '../src/main/data/database.ts'
import { SqliteChunkStore } from '../src/main/knowledge/chunk-store.ts'
import { RAGService } from '../src/main/knowledge/rag-service.ts'
import { EMBEDDING_MODELS } from '../src/shared/knowledge/knowledge-state.ts'
import { report } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const PASSAGES = 20_000
const PASSAGES_OF_A_DOCUMENT = 1000
const DIMENSIONS = 768
const PAGES = 400

/** Questions are asked in a process of their own: this one has made so much garbage that clearing it would count. */
const filledFolder = process.argv[2]
const folder = filledFolder ?? mkdtempSync(join(tmpdir(), 'vyra-knowledge-'))
app.setPath('userData', folder)
openLocal()

const vector = () => Array.from({ length: DIMENSIONS }, () => Math.random() - 0.5)
const question = vector()
const service = new RAGService({
  notify() {},
  embedder: {
    ensureModel: async () => EMBEDDING_MODELS[0],
    embed: async () => question,
  },
  answerer: () => ({ generate: async () => ({ text: '' }) }),
})

/** Each page has some sentences and a picture of 100 KB. */
function largePdf(): Buffer {
  const stream = (content: string | Buffer) => {
    const packed = deflateSync(content)
    return [`<</Length ${packed.length}/Filter/FlateDecode>>stream\n`, packed, '\nendstream']
  }
  const line = () => `(${sentence(8).replace(/[^ -~]|[()\\]/g, 'a')}) Tj T*`
  const numbers = Array.from({ length: PAGES }, (_, index) => 4 + index * 3)
  const objects = [
    ['<</Type/Catalog/Pages 2 0 R>>'],
    [`<</Type/Pages/Count ${PAGES}/Kids[${numbers.map((number) => `${number} 0 R`).join(' ')}]>>`],
    ['<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'],
    ...numbers.flatMap((number) => [
      [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents ${number + 1} 0 R`,
        `/Resources<</Font<</F 3 0 R>>/XObject<</I ${number + 2} 0 R>>>>>>`,
      ],
      stream(`BT /F 12 Tf 14 TL 50 750 Td ${Array.from({ length: 30 }, line).join(' ')} ET`),
      stream(randomBytes(100_000)),
    ]),
  ]
  const parts = objects.flatMap((object, index) => [`${index + 1} 0 obj\n`, ...object, '\nendobj\n'])
  return Buffer.concat(['%PDF-1.4\n', ...parts, 'trailer<</Root 1 0 R>>'].map((part) => Buffer.from(part)))
}

/**
 * The turns of the loop that took long enough to matter while the work goes on: a hotkey waits for the end of
 * one at most. Millions of idle turns would make a list whose own growth takes longer than any of them.
 */
async function turnsDuring(work: Promise<unknown>): Promise<number[]> {
  const turns: number[] = []
  let isDone = false
  work.finally(() => {
    isDone = true
  })
  for (let startedAt = performance.now(); !isDone; startedAt = performance.now()) {
    await setImmediate()
    const duration = performance.now() - startedAt
    if (duration >= 1) turns.push(duration)
  }
  return turns
}

async function measureIndexing() {
  const pdf = join(folder, 'large.pdf')
  writeFileSync(pdf, largePdf())
  const untilIdle = async () => {
    while (service.state !== 'idle') await setImmediate()
  }
  const adding = service.addDocument(pdf)
  report('turns of the loop while a PDF of 40 MB is indexed', await turnsDuring(adding.then(untilIdle)))
  const { id: pdfId } = await adding
  report('turns while it is indexed again', await turnsDuring(service.reindex(pdfId)))
  const { $client } = getDatabase()
  const passagesLeft = $client.prepare('SELECT EXISTS (SELECT 1 FROM rag_chunks)').pluck()
  const removal = async () => {
    service.removeDocument(pdfId)
    while (passagesLeft.get()) await setImmediate()
  }
  report('turns while it is removed', await turnsDuring(removal()))
}

function storePassages() {
  const store = new SqliteChunkStore()
  for (let first = 0; first < PASSAGES; first += PASSAGES_OF_A_DOCUMENT) {
    const id = `document ${first}`
    const state = { chunkCount: PASSAGES_OF_A_DOCUMENT, indexed: true, indexedAt: 1, addedAt: 1 }
    store.atOnce(() => {
      store.insertDocument({ id, fileName: id, filePath: '', fileType: 'txt', ...state })
      const texts = Array.from({ length: PASSAGES_OF_A_DOCUMENT }, () => sentence(60))
      store.replaceChunks(id, texts)
      for (const chunk of store.listChunks(id)) store.setEmbedding(id, chunk, EMBEDDING_MODELS[0], vector())
    })
  }
}

async function measureQuestions() {
  const cold: number[] = []
  const warm: number[] = []
  const turns: number[] = []
  for (let round = 0; round < 10; round++) {
    closeCurrent()
    openLocal()
    const timed = async (durations: number[]) => {
      const startedAt = performance.now()
      await service.query(sentence(10))
      durations.push(performance.now() - startedAt)
    }
    turns.push(...(await turnsDuring(timed(cold))))
    for (let repeat = 0; repeat < 5; repeat++) await timed(warm)
  }
  const name = `a question over ${PASSAGES.toLocaleString()} passages`
  report(`${name}, cold`, cold)
  report(`${name}, warm`, warm)
  report('one turn of the loop during a cold one', turns)
}

if (filledFolder) {
  await measureQuestions()
  process.exit(0)
}
await measureIndexing()
storePassages()
closeCurrent()
execFileSync(process.execPath, [...process.execArgv, import.meta.filename, folder], { stdio: 'inherit' })
rmSync(folder, { recursive: true, force: true })
process.exit(0)
