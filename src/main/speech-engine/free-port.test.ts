import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findFreeLoopbackPort } from './free-port.ts'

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

test('where the usual ports are taken, another serves', async () => {
  await using taken = createServer()
  await once(taken.listen(19_180, '127.0.0.1'), 'listening')
  expect(await findFreeLoopbackPort(19_180, 1)).not.toBe(19_180)
})
