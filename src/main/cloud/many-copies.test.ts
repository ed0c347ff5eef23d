import { expect, test } from 'vitest'
import { tryManyCopies } from './testing/many-copies.ts'

/** `npm run bench -- cloud` tries more of them for longer. */
test('copies of the program agree after edits over a failing network, and lose none', async () => {
  const seed = Number(process.env.CLOUD_SEED) || Date.now() % 1_000_000
  expect(await tryManyCopies({ seed, copies: 2, steps: 80 }), `CLOUD_SEED=${seed} repeats it`).toEqual([])
}, 180_000)
