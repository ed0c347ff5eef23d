import {
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import koffi from 'koffi'

const LOCK_AT_ONCE = 2 | 4
const PATIENCE_MS = 60_000

export interface SecondStart {
  argv: string[]
  folder: string
  data: unknown
}

/** Each answers a function that tries to take the lock. */
function fileLock(path: string): () => boolean {
  const lock = openSync(path, 'a')
  const flock = koffi.load('libc.so.6').func('int flock(int file, int operation)')
  return () => flock(lock, LOCK_AT_ONCE) === 0
}

function windowsLock(dataFolder: string): () => boolean {
  const kernel = koffi.load('kernel32.dll')
  const create = kernel.func('void *__stdcall CreateMutexW(void *security, int isOwned, str16 name)')
  const wait = kernel.func('uint32_t __stdcall WaitForSingleObject(void *handle, uint32_t milliseconds)')
  const mutex = create(null, 0, dataFolder.replaceAll('\\', '/'))
  const TAKEN = [0, 0x80]
  return () => TAKEN.includes(wait(mutex, 0))
}

/**
 * Held by one process a data folder, and given back by the system when that process ends, however
 * it ends. A process that comes too late leaves its arguments in the folder for the first one; when that
 * ends without having read them, the late one takes its place.
 */
export function takeInstanceLock(dataFolder: string, own: SecondStart, onSecond: (second: SecondStart) => void) {
  const folder = join(dataFolder, 'second-starts')
  mkdirSync(folder, { recursive: true })
  const take = process.platform === 'win32' ? windowsLock(dataFolder) : fileLock(join(dataFolder, 'instance.lock'))
  if (!take()) {
    const message = join(folder, `${Date.now()}-${process.pid}`)
    writeFileSync(`${message}.part`, JSON.stringify(own), { mode: 0o600 })
    renameSync(`${message}.part`, `${message}.json`)
    const deadline = Date.now() + PATIENCE_MS
    while (!take()) {
      if (!existsSync(`${message}.json`) || Date.now() > deadline) {
        return false
      }
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
    }
  }
  for (const left of readdirSync(folder)) rmSync(join(folder, left), { force: true })
  watch(folder, () => {
    if (!existsSync(folder)) return
    for (const name of readdirSync(folder).sort()) {
      if (!name.endsWith('.json')) continue
      const path = join(folder, name)
      const second: SecondStart = JSON.parse(readFileSync(path, 'utf8'))
      rmSync(path)
      onSecond(second)
    }
  }).unref()
  return true
}
