import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { deflateSync } from 'node:zlib'
import { app } from 'electron'
import { closeCurrent, getDatabase, openLocal } from '../src/main/data/database.ts'
import { RAGService } from '../src/main/knowledge/rag-service.ts'
import { encodeFloat32Buffer } from '../src/main/knowledge/vectors.ts'
import { report } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const PASSAGES = 20_000
const PASSAGES_OF_A_DOCUMENT = 1000
const DIMENSIONS = 768

const folder = mkdtempSync(join(tmpdir(), 'vyra-knowledge-'))
app.setPath('userData', folder)
openLocal()

const vector = () => Array.from({ length: DIMENSIONS }, () => Math.random() - 0.5)
const question = vector()
const service = new RAGService({
  notify() {},
  embedder: { ensureModel: async () => {}, embed: async () => question },
  answerer: () => ({ generate: async () => ({ text: '' }) }),
})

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

const pages = Array.from({ length: 400 }, () => [
  randomBytes(100_000),
  Buffer.from(`BT ${Array.from({ length: 30 }, () => `(${sentence(8).replace(/[^ -~]/g, 'a')}) Tj`).join(' ')} ET`),
]).flat()
const pdf = join(folder, 'large.pdf')
writeFileSync(
  pdf,
  Buffer.concat(pages.flatMap((page) => [Buffer.from('stream\n'), deflateSync(page), Buffer.from('\nendstream\n')])),
)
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

const document = $client.prepare(`INSERT INTO rag_documents VALUES (?, ?, '', 'txt', 0, 1, 1, 1)`)
const passage = $client.prepare('INSERT INTO rag_chunks VALUES (?, ?, ?, ?, ?, ?)')
$client.transaction(() => {
  for (let index = 0; index < PASSAGES; index++) {
    const id = `document ${Math.floor(index / PASSAGES_OF_A_DOCUMENT)}`
    if (index % PASSAGES_OF_A_DOCUMENT === 0) document.run(id, id)
    const values = vector()
    passage.run(`${index}`, id, sentence(60), JSON.stringify(values), encodeFloat32Buffer(values), index)
  }
})()
const cold: number[] = []
const warm: number[] = []
const turns: number[] = []
for (let round = 0; round < 10; round++) {
  closeCurrent()
  openLocal()
  const timed = async (durations: number[]) => {
    const startedAt = performance.now()
    await service.query('')
    durations.push(performance.now() - startedAt)
  }
  turns.push(...(await turnsDuring(timed(cold))))
  for (let repeat = 0; repeat < 5; repeat++) await timed(warm)
}
const name = `a question over ${PASSAGES.toLocaleString()} passages`
report(`${name}, cold`, cold)
report(`${name}, warm`, warm)
report('one turn of the loop during a cold one', turns)

closeCurrent()
rmSync(folder, { recursive: true, force: true })
process.exit(0)
