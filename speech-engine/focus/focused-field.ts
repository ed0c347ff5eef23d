import { readLinuxField } from './linux-field.ts'
import { NO_READER, type Reading } from './reading.ts'
import { readWindowsField } from './windows-field.ts'

/** Whoever asks has gone on soon after. */
const PATIENCE_MS = 1_200

const READERS: Partial<Record<NodeJS.Platform, (late: AbortSignal) => Promise<Reading>>> = {
  linux: readLinuxField,
  win32: readWindowsField,
}

/** What the control with the keyboard focus holds, in whatever program it is. */
export async function readFocusedField(): Promise<Reading> {
  const read = READERS[process.platform]
  if (!read) return NO_READER
  const capturedAt = Date.now()
  const late = new AbortController()
  const noAnswer = Promise.withResolvers<Reading>()
  const timer = setTimeout(() => {
    noAnswer.resolve({ available: false, reason: 'no-answer' })
    late.abort()
  }, PATIENCE_MS)
  try {
    return { capturedAt, ...(await Promise.race([noAnswer.promise, read(late.signal)])) }
  } catch {
    return { available: false, reason: 'focus-lost' }
  } finally {
    clearTimeout(timer)
  }
}
