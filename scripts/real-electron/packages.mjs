import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { reserve } from '../build-whisper.mjs'
import { cache } from './places.ts'

const run = promisify(execFile)

export const keyOf = (...contents) => createHash('sha256').update(contents.join('\0')).digest('hex').slice(0, 12)

const underway = new Map()

/** Answers the path, and has it made if it isn't there: `make` gets the path to make it at. */
export function keep(path, make) {
  if (!underway.has(path)) underway.set(path, makeOnce(path, make))
  return underway.get(path)
}

async function makeOnce(path, make) {
  if (existsSync(path)) return path
  const release = await reserve(path)
  try {
    if (existsSync(path)) return path
    // What was broken off must not be taken for whole.
    const unfinished = `${path}.part`
    rmSync(unfinished, { recursive: true, force: true })
    mkdirSync(cache, { recursive: true })
    await make(unfinished)
    renameSync(unfinished, path)
    return path
  } finally {
    release()
  }
}

/** Fetches what `packages` names; npm checks the hash of each. */
export function preparePackages() {
  const list = join(import.meta.dirname, 'packages')
  const key = keyOf(readFileSync(join(list, 'package-lock.json')))
  return keep(join(cache, `packages-${key}`), async (folder) => {
    cpSync(list, folder, { recursive: true })
    await run('npm', ['ci', '--ignore-scripts', '--no-audit', '--no-fund'], { cwd: folder })
  })
}
