import { randomUUID } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'

const TRIES = 4
const PAUSE_MS = 25

/**
 * Replaces a file as a whole: after a crash or a full disk the old content or the new one is there,
 * never a part. Readable by its owner alone.
 */
export function writeFileAtomically(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  replaceThrough(`${path}.tmp`, path, content)
}

/**
 * The same for a file that the user chose: what they link to stays linked, an earlier file keeps who
 * may read it, and no neighbour of theirs is taken for the temporary file.
 */
export function writeUserFileAtomically(path: string, content: string | Uint8Array): void {
  const isThere = existsSync(path)
  const target = isThere ? realpathSync(path) : path
  const mode = isThere ? statSync(target).mode & 0o777 : undefined
  replaceThrough(`${target}.${randomUUID()}.tmp`, target, content, mode)
}

function replaceThrough(temporary: string, path: string, content: string | Uint8Array, mode = 0o600): void {
  try {
    const descriptor = openSync(temporary, 'w', 0o600)
    try {
      if (mode !== 0o600) fchmodSync(descriptor, mode)
      writeFileSync(descriptor, content)
      fsyncSync(descriptor)
    } finally {
      closeSync(descriptor)
    }
    try {
      whileBusy(() => renameSync(temporary, path))
    } catch (thrown) {
      throw isHeldByAnother(thrown, path)
        ? Object.assign(thrown as Error, { reason: { key: 'error.fileBusy' } })
        : thrown
    }
  } catch (thrown) {
    rmSync(temporary, { force: true })
    throw thrown
  }
}

/** For a file that is still being written: what it holds by now outlasts a power failure. Nobody has to wait for it. */
export async function bringToDisk(path: string): Promise<void> {
  // Windows does so only for those who may write.
  const file = await open(path, 'r+')
  try {
    await file.datasync()
  } finally {
    await file.close()
  }
}

/** Windows says of a file that a program has open the same as of one that may not be changed. */
function isHeldByAnother(thrown: unknown, path: string): boolean {
  if (process.platform !== 'win32' || !isBusy(thrown)) return false
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** On Windows a virus scanner or a backup holds a file for a moment after each change. */
export function whileBusy<Result>(operation: () => Result): Result {
  for (let attempt = 1; ; attempt++) {
    try {
      return operation()
    } catch (thrown) {
      if (attempt === TRIES || !isBusy(thrown)) throw thrown
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS)
    }
  }
}

export function isBusy(thrown: unknown): boolean {
  return ['EBUSY', 'EPERM', 'EACCES'].includes((thrown as NodeJS.ErrnoException)?.code ?? '')
}
