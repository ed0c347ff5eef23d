import { closeSync, openSync, readSync } from 'node:fs'

const WINDOWS_PROCESSORS = { 34404: 'x64', 43620: 'arm64', 332: 'ia32' }
const LINUX_PROCESSORS = { 62: 'x64', 183: 'arm64', 3: 'ia32', 40: 'arm' }
const APPLE_PROCESSORS = { 16777223: 'x64', 16777228: 'arm64' }
const HEADER_BYTES = 4096
/** Java's files begin like a Mac's for several processors, and go on with a greater number. */
const MOST_PROCESSORS = 10

/** The systems that can run a file, such as ["win32-x64"], by what is in it; undefined for one that is no program. */
export function systemsOf(file) {
  const header = Buffer.alloc(HEADER_BYTES)
  const opened = openSync(file, 'r')
  try {
    if (readSync(opened, header, 0, HEADER_BYTES, 0) < 64) return undefined
  } finally {
    closeSync(opened)
  }
  if (header.toString('latin1', 0, 2) === 'MZ') {
    const start = header.readUInt32LE(0x3c)
    if (start > HEADER_BYTES - 6 || header.toString('latin1', start, start + 4) !== 'PE\0\0') return undefined
    return [`win32-${WINDOWS_PROCESSORS[header.readUInt16LE(start + 4)]}`]
  }
  if (header.toString('latin1', 0, 4) === '\x7fELF') return [`linux-${LINUX_PROCESSORS[header.readUInt16LE(18)]}`]
  if (header.readUInt32LE(0) === 0xfeedfacf) return [`darwin-${APPLE_PROCESSORS[header.readUInt32LE(4)]}`]
  const count = header.readUInt32BE(4)
  if (header.readUInt32BE(0) !== 0xcafebabe || count > MOST_PROCESSORS) return undefined
  return Array.from({ length: count }, (_, index) => `darwin-${APPLE_PROCESSORS[header.readUInt32BE(8 + index * 20)]}`)
}
