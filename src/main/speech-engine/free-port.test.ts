import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test } from 'vitest'

const MODULE = join(import.meta.dirname, 'free-port.ts')
const FIND = `const { findFreeLoopbackPort } = await import(${JSON.stringify(MODULE)})
console.log(await findFreeLoopbackPort(19_150, 20))
setInterval(() => {}, 1000)`

test('programs that start at once choose different ports before any engine listens', async () => {
  const programs = Array.from({ length: 3 }, () =>
    spawn(process.execPath, ['--input-type=module', '-e', FIND], { stdio: ['ignore', 'pipe', 'inherit'] }),
  )
  try {
    const ports = await Promise.all(programs.map(async ({ stdout }) => String((await once(stdout, 'data'))[0]).trim()))
    expect(new Set(ports).size).toBe(3)
  } finally {
    for (const program of programs) program.kill()
  }
})
