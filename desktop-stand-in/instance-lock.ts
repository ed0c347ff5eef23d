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

export interface SecondStart {
  argv: string[]
  folder: string
  data: unknown
}

/**
 * Held by one process a data folder, and given back by the system when that process ends, however
 * it ends. A process that comes too late leaves its arguments in the folder for the first one.
 */
export function takeInstanceLock(dataFolder: string, own: SecondStart, onSecond: (second: SecondStart) => void) {
  const folder = join(dataFolder, 'second-starts')
  mkdirSync(folder, { recursive: true })
  const lock = openSync(join(dataFolder, 'instance.lock'), 'a')
  const flock = koffi.load('libc.so.6').func('int flock(int file, int operation)')
  if (flock(lock, LOCK_AT_ONCE) !== 0) {
    const name = `${Date.now()}-${process.pid}`
    writeFileSync(join(folder, `${name}.part`), JSON.stringify(own), { mode: 0o600 })
    renameSync(join(folder, `${name}.part`), join(folder, `${name}.json`))
    return false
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
