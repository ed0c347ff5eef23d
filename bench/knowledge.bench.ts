import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { closeCurrent, openLocal } from '../src/main/data/database.ts'
import { SqliteChunkStore } from '../src/main/knowledge/chunk-store.ts'
import { RAGService } from '../src/main/knowledge/rag-service.ts'
import { EMBEDDING_MODELS } from '../src/shared/knowledge/knowledge-state.ts'
import { tellDurations, timed } from './support/figures.ts'
import { sentence } from './support/generated-records.ts'

const PASSAGES = 20_000
const PASSAGES_OF_A_DOCUMENT = 1000
const DIMENSIONS = 768
const ROUNDS = 10
const vector = () => Array.from({ length: DIMENSIONS }, () => Math.random() - 0.5)

/** Questions are asked in a process of their own: this one has made so much garbage that clearing it would count. */
const filledFolder = process.argv[2]
const folder = filledFolder ?? mkdtempSync(join(tmpdir(), 'vyra-knowledge-'))
app.setPath('userData', folder)
openLocal()
if (filledFolder) await askQuestions()
else {
  storePassages()
  closeCurrent()
  execFileSync(process.execPath, [...process.execArgv, import.meta.filename, folder], { stdio: 'inherit' })
  rmSync(folder, { recursive: true, force: true })
}
process.exit()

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

/** The models answer at once. */
async function askQuestions() {
  const question = vector()
  const service = new RAGService({
    notify() {},
    embedder: { ensureModel: async () => EMBEDDING_MODELS[0], embed: async () => question },
    answerer: () => ({ generate: async () => ({ text: '' }) }),
  })
  const durations: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    closeCurrent()
    openLocal()
    durations.push(await timed(() => service.query(sentence(10))))
  }
  tellDurations(`First question over ${PASSAGES.toLocaleString()} passages`, durations)
}
