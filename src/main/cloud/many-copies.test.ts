import { expect, test } from 'vitest'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { countRunsOverBadLine } from './testing/bad-line.ts'
import { tryManyCopies } from './testing/many-copies.ts'
import { recordBesideRestarts } from './testing/meetings-beside.ts'

test('copies of the program with wrong clocks agree after edits over a failing network, and lose none', async () => {
  const seed = Date.now() % 1_000_000
  expect(await tryManyCopies({ seed, copies: 2, steps: 80 }), `seed ${seed}`).toEqual([])
})

test('a meeting keeps all its lines while another computer reads it, quits, is killed and starts again', async () => {
  const seed = Date.now() % 1_000_000
  expect(await recordBesideRestarts({ seed, meetings: 1 }), `seed ${seed}`).toEqual([])
})

test('years of records get through a line on which every 15th request is cut', async () => {
  initInMemoryConfig()
  const { up, down } = await countRunsOverBadLine({ records: 3000, cutEvery: 15 })
  expect(Math.max(up, down)).toBeLessThanOrEqual(3)
})
