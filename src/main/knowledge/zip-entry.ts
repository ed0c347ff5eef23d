import { inflateRawSync } from 'node:zlib'

const EOCD_SIGNATURE = 0x06054b50
const CENTRAL_SIGNATURE = 0x02014b50
const LOCAL_SIGNATURE = 0x04034b50
const EOCD_LENGTH = 22
const CENTRAL_LENGTH = 46
const LOCAL_LENGTH = 30
const MAX_COMMENT_LENGTH = 65_535
const METHOD_STORED = 0
const METHOD_DEFLATE = 8
const MAX_UNCOMPRESSED_BYTES = 64 * 1024 * 1024

export class DocxExtractionError extends Error {}

/** One file out of an archive. What the archive declares is checked, and so is what really comes out. */
export function readZipEntry(archive: Buffer, entryName: string): Buffer | undefined {
  const end = findEndOfCentralDirectory(archive)
  const count = archive.readUInt16LE(end + 10)
  let header = archive.readUInt32LE(end + 16)
  for (let index = 0; index < count; index++) {
    if (!hasRecord(archive, header, CENTRAL_LENGTH, CENTRAL_SIGNATURE)) {
      throw new DocxExtractionError('Corrupt ZIP central directory')
    }
    const nameEnd = header + CENTRAL_LENGTH + archive.readUInt16LE(header + 28)
    if (archive.toString('utf8', header + CENTRAL_LENGTH, nameEnd) === entryName) return readEntry(archive, header)
    header = nameEnd + archive.readUInt16LE(header + 30) + archive.readUInt16LE(header + 32)
  }
  return undefined
}

function findEndOfCentralDirectory(archive: Buffer): number {
  if (archive.length < EOCD_LENGTH) throw new DocxExtractionError('File too small to be a ZIP archive')
  const last = archive.length - EOCD_LENGTH
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_LENGTH); offset--) {
    if (archive.readUInt32LE(offset) === EOCD_SIGNATURE) return offset
  }
  throw new DocxExtractionError('Not a ZIP archive (end of central directory not found)')
}

/** The sizes in the local header may be missing, so that they are taken from the central one. */
function readEntry(archive: Buffer, central: number): Buffer {
  const local = archive.readUInt32LE(central + 42)
  if (!hasRecord(archive, local, LOCAL_LENGTH, LOCAL_SIGNATURE)) {
    throw new DocxExtractionError('Corrupt ZIP local header')
  }
  if (archive.readUInt32LE(central + 24) > MAX_UNCOMPRESSED_BYTES) {
    throw new DocxExtractionError('ZIP entry too large')
  }
  const start = local + LOCAL_LENGTH + archive.readUInt16LE(local + 26) + archive.readUInt16LE(local + 28)
  const data = archive.subarray(start, start + archive.readUInt32LE(central + 20))
  const method = archive.readUInt16LE(central + 10)
  if (method === METHOD_STORED) return Buffer.from(data)
  if (method === METHOD_DEFLATE) return inflateRawSync(data, { maxOutputLength: MAX_UNCOMPRESSED_BYTES })
  throw new DocxExtractionError(`Unsupported ZIP compression method: ${method}`)
}

function hasRecord(archive: Buffer, offset: number, length: number, signature: number): boolean {
  return offset + length <= archive.length && archive.readUInt32LE(offset) === signature
}
