import { expect, test, vi } from 'vitest'
import { kb, VK } from '../../shared/keys/binding.ts'
import { ModeKeyPresses } from './mode-key-presses.ts'

/** Each press has the time it went down and its repeats. */
test.each<[string, [down: number, repeats: number][], isDoublePress: boolean, releasedAt: number, boolean]>([
  ['a hold', [[0, 0]], false, 1900, true],
  ['a hold that repeated once', [[0, 1]], false, 1900, false],
  ['a slow press for the typing', [[0, 0]], false, 800, false],
  [
    'a tap and a hold',
    [
      [0, 0],
      [150, 0],
    ],
    true,
    900,
    false,
  ],
  [
    'a tap for the typing, and later a hold',
    [
      [0, 0],
      [600, 0],
    ],
    false,
    2100,
    true,
  ],
  [
    'the first of two taps',
    [
      [0, 0],
      [150, 0],
    ],
    false,
    60,
    false,
  ],
])('%s', (_, presses, isDoublePress, timestamp, isChanged) => {
  const modeKey = new ModeKeyPresses()
  for (const [down, repeats] of presses) {
    for (let count = 0; count <= repeats; count += 1) modeKey.keyDown(down)
    modeKey.keyUp()
  }
  const gesture = { isDoublePress, timestamp, durationMs: timestamp - 100, binding: kb(VK.AltRight) }
  const event = { ...gesture, actionId: 'dictation', type: 'released', holdMode: true } as const
  const changeBack = vi.fn(() => true)
  if (modeKey.isForDictation(event)) for (let time = 0; time < 2; time += 1) modeKey.giveBack(event, changeBack)
  expect(changeBack).toHaveBeenCalledTimes(isChanged ? 1 : 0)
})
