import { once } from 'node:events'
import { afterEach, expect, test, vi } from 'vitest'
import { type Recorder, RecorderStarter } from './recorder-process.ts'

const recorders = new RecorderStarter()
const started: Recorder[] = []
afterEach(() => {
  recorders.end()
  for (const child of started) child.kill()
  vi.unstubAllEnvs()
})

test('a prepared recorder records as soon as it is told to, and once', async () => {
  // On a machine without another recorder.
  vi.stubEnv('PATH', '/nowhere')
  const start = (device: string) => {
    const { child } = recorders.start('sox', device)
    started.push(child)
    return child
  }
  recorders.prepare('sox', 'default')
  const isPrepared = ({ spawnargs }: Recorder) => spawnargs.includes('--wait')
  expect(isPrepared(start('another'))).toBe(false)
  const prepared = start('default')
  expect([isPrepared(prepared), isPrepared(start('default'))]).toEqual([true, false])
  // Where there is no microphone, it ends.
  await Promise.race([once(prepared.stdout, 'data'), once(prepared, 'exit')])
})
