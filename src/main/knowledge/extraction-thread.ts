import { parentPort, workerData } from 'node:worker_threads'
import { causeOf } from '../../shared/errors.ts'
import { readDocumentText } from './document-text.ts'
import type { ExtractionAnswer, ExtractionOrder } from './extraction.ts'

const { path, kind } = workerData as ExtractionOrder
let answer: ExtractionAnswer
try {
  answer = { text: readDocumentText(path, kind) }
} catch (thrown) {
  answer = { failure: causeOf(thrown) }
}
parentPort?.postMessage(answer)
