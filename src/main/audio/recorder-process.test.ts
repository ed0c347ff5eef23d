import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Recorder, RecorderStarter } from './recorder-process.ts'

const recorders = new RecorderStarter()
const started: Recorder[] = []
afterEach(() => {
  recorders.end()
  for (const child of started) child.kill()
  vi.unstubAllEnvs()
})

test.for(['the program’s own', 'SoX'])('%s, prepared, records as soon as it is told to, and once', async (recorder) => {
  const folder = mkdtempSync(join(tmpdir(), 'recorder-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  if (recorder === 'SoX') writeFileSync(join(folder, 'sox'), '#!/bin/sh\necho heard', { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  const start = (device: string) => {
    const { child } = recorders.start('sox', device)
    started.push(child)
    return child
  }
  recorders.prepare('sox', 'default')
  const isPrepared = ({ spawnargs }: Recorder) => /--wait|read -r/.test(spawnargs.join(' '))
  expect(isPrepared(start('another'))).toBe(false)
  const prepared = start('default')
  expect([isPrepared(prepared), isPrepared(start('default'))]).toEqual([true, false])
  // Where there is no microphone, it ends.
  await Promise.race([once(prepared.stdout, 'data'), once(prepared, 'exit')])
})
