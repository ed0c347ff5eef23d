import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ShutdownRegistry } from './shutdown-registry.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('disposes newest first, whatever the others do, within one deadline for all', async () => {
  const errors = new Map<string, unknown>()
  const registry = new ShutdownRegistry(Date.now, (name, error) => errors.set(name, error))
  const disposed: string[] = []
  const register = (name: string, outcome: () => unknown) =>
    registry.register({
      name,
      dispose() {
        disposed.push(name)
        return outcome()
      },
    })
  register('process', () => undefined)
  register('late', () => Promise.resolve())
  register('hung', () => new Promise(() => {}))
  register('rejecting', () => Promise.reject(new Error('rejected')))
  register('throwing', () => {
    throw new Error('thrown')
  })
  register('slow', () => new Promise((resolve) => setTimeout(resolve, 1000)))
  register('removed', () => undefined)()

  const startedAt = Date.now()
  const report = registry.disposeAll(4000)
  expect(registry.disposeAll(1)).toBe(report)
  await vi.runAllTimersAsync()

  expect(await report).toEqual({
    completed: ['slow'],
    failed: ['throwing', 'rejecting'],
    timedOut: ['hung', 'late', 'process'],
  })
  expect(disposed).toEqual(['slow', 'throwing', 'rejecting', 'hung', 'late', 'process'])
  expect([...errors.keys()]).toEqual(['throwing', 'rejecting'])
  expect(Date.now() - startedAt).toBe(4000)
})
