import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type SecondStart, takeInstanceLock } from './instance-lock.ts'

test('one process holds a data folder, hears of later ones, and a killed one leaves nothing locked', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lock-'))
  const script = `
    import { takeInstanceLock } from ${JSON.stringify(new URL('./instance-lock.ts', import.meta.url).href)}
    const own = { argv: [], folder: '', data: null }
    takeInstanceLock(${JSON.stringify(folder)}, own, ({ argv }) => console.log('heard ' + argv))
    console.log('ready')
    setInterval(() => {}, 1000)`
  const first = spawn(process.execPath, ['--input-type=module', '--eval', script])
  let printed = ''
  first.stdout.on('data', (text) => (printed += text))
  await vi.waitUntil(() => printed.includes('ready'))

  const own: SecondStart = { argv: ['program', 'a link'], folder: '/', data: undefined }
  expect(takeInstanceLock(folder, own, () => {})).toBe(false)
  await vi.waitUntil(() => printed.includes('heard program,a link'))

  first.kill('SIGKILL')
  await once(first, 'exit')
  expect(takeInstanceLock(folder, own, () => {})).toBe(true)
  rmSync(folder, { recursive: true })
})
