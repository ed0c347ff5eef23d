import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'

const MODULE = join(import.meta.dirname, 'bound-process.ts')
/** Starts a process that ignores everything, with a child, and tells the ids of both. */
const PROGRAM = `
  const { bindToProgram } = await import(${JSON.stringify(MODULE)})
  const { spawn } = await import('node:child_process')
  const child = spawn('sh', ['-c', 'sleep 1000 & echo $$ $!; kill -STOP $$'], { detached: true })
  bindToProgram(child)
  process.on('SIGTERM', () => process.exit())
  child.stdout.pipe(process.stdout)
  setInterval(() => {}, 1000)
`

test.skipIf(process.platform === 'win32').each(['SIGTERM', 'SIGKILL'] as const)(
  'a stopped process and its own child end with a program that ends by %s',
  async (signal) => {
    const program = spawn(process.execPath, ['--input-type=module', '-e', PROGRAM])
    const ids = (await printed(program)).trim().split(' ').map(Number)
    expect(ids.map(isAlive)).toEqual([true, true])
    program.kill(signal)
    await vi.waitUntil(() => !ids.some(isAlive), { timeout: 60_000 })
  },
)

async function printed({ stdout }: ChildProcess): Promise<string> {
  const [text] = stdout ? await once(stdout, 'data') : []
  return String(text)
}

function isAlive(id: number): boolean {
  try {
    process.kill(id, 0)
    return true
  } catch {
    return false
  }
}
