import { expect, test, vi } from 'vitest'
import { FreeProcessors, freeOf } from './free-processors.ts'

const times = { user: 0, nice: 0, sys: 0, idle: 0, irq: 0 }
vi.mock('node:os', () => ({ availableParallelism: () => 8, cpus: () => Array(8).fill({ times: { ...times } }) }))

test('Whisper gets the processors that others leave free, and always one', () => {
  expect([freeOf(8, 8, 0.3), freeOf(8, 8, 5.9), freeOf(8, 4, 1), freeOf(8, 8, 8)]).toEqual([8, 2, 4, 1])
})

test('what others do takes processors for the first words already, also with low priority', () => {
  const processors = new FreeProcessors()
  Object.assign(times, { nice: 500, idle: 500 })
  expect(processors.count()).toBe(4)
})
