import { access, constants } from 'node:fs/promises'
import { extname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type { KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'
import { getLogger } from '../system/logger.ts'
import { isPlainTextType } from './document-kind.ts'

export interface ExtractionOrder {
  path: string
  kind: KnowledgeFileType
}

export type ExtractionAnswer = { text: string } | { failure: string }

const log = getLogger('RAGService')
const TIME_LIMIT_MS = 15_000
const MAX_HEAP_MB = 1024
/** The build makes a script of its own of it. */
const THREAD = new URL(`./extraction-thread${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)

/** The text of a file that the user picked. */
export async function extractText(path: string, kind: KnowledgeFileType): Promise<string> {
  // Says why a file can't be read at all, which no parser does.
  await access(path, constants.R_OK)
  if (isPlainTextType(kind)) return extractInThread({ path, kind })
  try {
    return await extractInThread({ path, kind })
  } catch (thrown) {
    log.warn(`${kind.toUpperCase()} parsing failed: ${causeOf(thrown)}`)
    throw documentParseError(kind, thrown)
  }
}

/** A file may be large or made to harm: its reading must neither hold up the hotkeys nor take all memory. */
function extractInThread(order: ExtractionOrder): Promise<string> {
  const thread = new Worker(THREAD, {
    workerData: order,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  })
  return new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Reading the file took too long')), TIME_LIMIT_MS)
    thread.once('message', (answer: ExtractionAnswer) =>
      'failure' in answer ? reject(new Error(answer.failure)) : resolve(answer.text),
    )
    thread.once('error', reject)
    thread.once('exit', () => {
      clearTimeout(timer)
      reject(new Error('Reading the file ended early'))
    })
  }).finally(() => void thread.terminate())
}

function documentParseError(kind: 'pdf' | 'docx', thrown: unknown): VyraError {
  const message = {
    pdf: 'PDF parsing failed. Ensure the PDF contains readable text.',
    docx: 'DOCX parsing failed',
  }[kind]
  return new VyraError(ErrorCode.RAGUnsupportedFormat, message, { cause: causeOf(thrown) }).because(
    'knowledge.error.noText',
  )
}
