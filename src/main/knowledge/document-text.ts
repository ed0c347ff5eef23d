import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { decodeText } from '../system/decode-text.ts'
import { MAX_TEXT_LENGTH } from './chunking.ts'
import { isPlainTextType } from './document-kind.ts'
import { extractDocxText } from './docx-text.ts'
import type { ExtractionOrder } from './extraction.ts'

const MAX_FILE_BYTES = 128 * 1024 * 1024
const MIN_PDF_TEXT_LENGTH = 10
/** No encoding takes more for what counts as one letter. */
const MAX_TEXT_BYTES = MAX_TEXT_LENGTH * 4
/** A picture within a text, as programs write it that save notes as Markdown. */
const PICTURE = /data:[\w.+/-]+;base64,[\w+/=]+/g

/** As much of a file's text as is indexed. */
export async function readDocumentText({ path, kind, characterMaps }: ExtractionOrder): Promise<string> {
  const file = readWholeFile(path)
  const text = isPlainTextType(kind)
    ? decodeText(file.subarray(0, MAX_TEXT_BYTES)).replace(PICTURE, '')
    : await extractBinaryDocumentText(file, kind, characterMaps)
  // The account's database takes no zero bytes, and no search finds a word with places in it where a line may end.
  return text.slice(0, MAX_TEXT_LENGTH).replaceAll('\0', ' ').replaceAll('\u00ad', '')
}

async function extractBinaryDocumentText(file: Buffer, kind: 'pdf' | 'docx', characterMaps: string): Promise<string> {
  if (kind === 'docx') return extractDocxText(file).slice(0, MAX_TEXT_LENGTH)
  // Its reader takes longer to load than a text to read.
  const { extractPdfText } = await import('./pdf-text.ts')
  const text = await extractPdfText(file, characterMaps)
  if (text.length >= MIN_PDF_TEXT_LENGTH) return text
  const message = 'No readable text found in PDF'
  throw new VyraError(ErrorCode.RAGUnsupportedFormat, message).because('knowledge.error.scanned')
}

/** Neither a pipe nor a file that is still being written can hold it up. */
function readWholeFile(path: string): Buffer {
  const descriptor = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const before = fstatSync(descriptor)
    if (!before.isFile()) throw new Error('This is not a file')
    if (before.size > MAX_FILE_BYTES) {
      throw new VyraError(ErrorCode.RAGIndexingFailed, 'The file is too large').because('error.fileTooLarge')
    }
    const bytes = Buffer.allocUnsafeSlow(before.size)
    let filled = 0
    while (filled < bytes.length) {
      const count = readSync(descriptor, bytes, filled, bytes.length - filled, filled)
      if (count === 0) break
      filled += count
    }
    const after = fstatSync(descriptor)
    if (filled < bytes.length || after.size !== before.size || after.mtimeMs !== before.mtimeMs) {
      throw new Error('The file changed while it was read')
    }
    return bytes
  } finally {
    closeSync(descriptor)
  }
}
