import { parentPort, workerData } from 'node:worker_threads'
import { causeOf, reasonOf } from '../../shared/errors.ts'
import { readDocumentText } from './document-text.ts'
import type { ExtractionAnswer, ExtractionOrder } from './extraction.ts'

readDocumentText(workerData as ExtractionOrder)
  .then(
    (text): ExtractionAnswer => ({ text }),
    (thrown): ExtractionAnswer => ({ failure: causeOf(thrown), reason: reasonOf(thrown) }),
  )
  .then((answer) => parentPort?.postMessage(answer))
