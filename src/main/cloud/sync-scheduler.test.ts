import { expect, onTestFinished, test, vi } from 'vitest'
import { SyncScheduler } from './sync-scheduler.ts'

test('however often other devices change something behind a long run, one more run follows it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const upload = Promise.withResolvers<void>()
  const run = vi.fn(() => upload.promise)
  const delays = { flushDelayMs: 1500, pullDelayMs: 1500, heartbeatMs: 300_000 }
  const scheduler = new SyncScheduler({ ...delays, run, onHeartbeat: () => {} })
  for (let notice = 0; notice < 20; notice++) {
    scheduler.schedulePull()
    await vi.advanceTimersByTimeAsync(1500)
  }
  expect(run).toHaveBeenCalledTimes(1)
  upload.resolve()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(run).toHaveBeenCalledTimes(2)
})
