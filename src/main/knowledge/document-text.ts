import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import type { KnowledgeFileType } from '../../shared/knowledge/knowledge-state.ts'
import { MAX_TEXT_LENGTH } from './chunking.ts'
import { isPlainTextType } from './document-kind.ts'
import { extractDocxText } from './docx-text.ts'
import { extractPdfText } from './pdf-text.ts'

const MAX_FILE_BYTES = 128 * 1024 * 1024
const MIN_PDF_TEXT_LENGTH = 10
/** Text has no zero bytes; a program or a picture has one among its first. */
const BINARY_PROBE_BYTES = 8192

/** As much of a file's text as is indexed. */
export function readDocumentText(path: string, kind: KnowledgeFileType): string {
  const file = readWholeFile(path)
  const text = isPlainTextType(kind) ? plainText(file) : extractBinaryDocumentText(file, kind)
  // The account's database takes no zero bytes.
  return text.slice(0, MAX_TEXT_LENGTH).replaceAll('\0', ' ')
}

function plainText(file: Buffer): string {
  // Windows' own editor calls it "Unicode".
  if (file[0] === 0xff && file[1] === 0xfe) return new TextDecoder('utf-16le').decode(file)
  if (file.subarray(0, BINARY_PROBE_BYTES).includes(0)) return ''
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(file)
  } catch {
    // By this name decoders know CP949, in which Korean programs have long written.
    return new TextDecoder('euc-kr').decode(file)
  }
}

function extractBinaryDocumentText(file: Buffer, kind: 'pdf' | 'docx'): string {
  if (kind === 'docx') return extractDocxText(file).slice(0, MAX_TEXT_LENGTH)
  const text = extractPdfText(file).trim()
  if (text.length < MIN_PDF_TEXT_LENGTH) throw new Error('No readable text found in PDF')
  return text
}

/** Neither a pipe nor a file that is still being written can hold it up. */
function readWholeFile(path: string): Buffer {
  const descriptor = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const before = fstatSync(descriptor)
    if (!before.isFile()) throw new Error('This is not a file')
    if (before.size > MAX_FILE_BYTES) throw new Error('The file is too large')
    const bytes = Buffer.allocUnsafe(before.size)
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
