import { access, constants } from 'node:fs/promises'
import { extname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { causeOf, ErrorCode, type Reason, reasonOf, VyraError } from '../../shared/errors.ts'
import type { KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'
import { getLogger } from '../system/logger.ts'
import { getCharacterMapsFolder } from '../system/paths.ts'
import { isPlainTextType } from './document-kind.ts'

export interface ExtractionOrder {
  path: string
  kind: KnowledgeFileType
  characterMaps: string
}

export type ExtractionAnswer = { text: string } | { failure: string; reason?: Reason }

const log = getLogger('RAGService')
const TIME_LIMIT_MS = 15_000
const MAX_HEAP_MB = 1024
/** What a packed file unfolds to lies outside of the heap. */
const MAX_GROWTH_BYTES = 1.5 * 1024 ** 3
const MEMORY_CHECK_MS = 50
/** The build makes a script of its own of it. */
const THREAD = new URL(`./extraction-thread${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)

/** The text of a file that the user picked. */
export async function extractText(
  path: string,
  kind: KnowledgeFileType,
  maxGrowth = MAX_GROWTH_BYTES,
): Promise<string> {
  // Says why a file can't be read at all, which no parser does.
  await access(path, constants.R_OK)
  const order = { path, kind, characterMaps: getCharacterMapsFolder() }
  if (isPlainTextType(kind)) return extractInThread(order, maxGrowth)
  try {
    return await extractInThread(order, maxGrowth)
  } catch (thrown) {
    log.warn(`${kind.toUpperCase()} parsing failed: ${causeOf(thrown)}`)
    throw documentParseError(kind, thrown)
  }
}

/** A file may be large or made to harm: its reading must neither hold up the hotkeys nor take all memory. */
function extractInThread(order: ExtractionOrder, maxGrowth: number): Promise<string> {
  const thread = new Worker(THREAD, {
    workerData: order,
    resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
  })
  return new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => reject(tooLarge('Reading the file took too long')), TIME_LIMIT_MS)
    const most = process.memoryUsage.rss() + maxGrowth
    const memoryCheck = setInterval(() => {
      if (process.memoryUsage.rss() > most) reject(tooLarge('Reading the file took too much memory'))
    }, MEMORY_CHECK_MS)
    thread.once('message', (answer: ExtractionAnswer) =>
      'text' in answer
        ? resolve(answer.text)
        : reject(Object.assign(new Error(answer.failure), { reason: answer.reason })),
    )
    thread.once('error', reject)
    thread.once('exit', () => {
      clearTimeout(timer)
      clearInterval(memoryCheck)
      reject(new Error('Reading the file ended early'))
    })
  }).finally(() => void thread.terminate())
}

const tooLarge = (message: string) => new VyraError(ErrorCode.RAGIndexingFailed, message).because('error.fileTooLarge')

function documentParseError(kind: 'pdf' | 'docx', thrown: unknown): VyraError {
  const message = {
    pdf: 'PDF parsing failed. Ensure the PDF contains readable text.',
    docx: 'DOCX parsing failed',
  }[kind]
  const error = new VyraError(ErrorCode.RAGUnsupportedFormat, message, { cause: causeOf(thrown) })
  return error.because(reasonOf(thrown)?.key ?? 'knowledge.error.noText')
}
