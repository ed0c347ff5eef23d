import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { tellOfInput } from './global-input-hook.ts'
import { VK_TO_UIOHOOK } from './key-codes.ts'
import { followTyping, openTypingGap, restTyping } from './typing-gap.ts'
import { UserIsTyping } from './x11/keys.ts'

const FRENCH_EXCLAMATION_MARK = 0x7d
const press = (key: string) => {
  const vk = key === '.' ? 190 : key.toUpperCase().charCodeAt(0)
  const noFlags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
  const keycode = key === '!' ? FRENCH_EXCLAMATION_MARK : (VK_TO_UIOHOOK.get(vk) ?? 0)
  tellOfInput('keydown', { ...noFlags, keycode, time: 0 })
}
const write = async (text: string) => {
  for (const key of text) {
    press(key)
    await vi.advanceTimersByTimeAsync(80)
  }
}

beforeAll(followTyping)
beforeEach(async () => {
  vi.useFakeTimers()
  await vi.advanceTimersByTimeAsync(2000)
})

test.each<[typed: string, afterMs: number, isFollowed: boolean]>([
  ['so ', 0, true],
  ['so th', 1000, false],
  ['', 0, false],
  ['so\r', 1000, false],
  // Only the text itself tells whether a sentence ends there.
  ['so. ', 1000, false],
  ['so! ', 1000, false],
])('after "%s" the gap comes in %i ms', async (typed, afterMs, isFollowed) => {
  await write(typed)
  const found = vi.fn()
  void openTypingGap().wait().then(found)
  await vi.advanceTimersByTimeAsync(Math.max(0, afterMs - 100))
  expect(found).toHaveBeenCalledTimes(afterMs === 0 ? 1 : 0)
  await vi.advanceTimersByTimeAsync(100)
  expect(found).toHaveBeenCalledExactlyOnceWith(isFollowed)
})

test('the blank before a dictation says nothing of a next word', async () => {
  await write('so ')
  restTyping()
  expect(await openTypingGap().wait()).toBe(false)
})

test('it is over with the next key, but nobody waits for ever', async () => {
  await write('so ')
  const gap = openTypingGap()
  await gap.wait()
  expect(gap.pressOptions()).toMatchObject({ mayHoldKeys: true })
  press('t')
  expect(gap.pressOptions).toThrow(UserIsTyping)
  void gap.wait()
  await write('x'.repeat(130))
  expect(gap.pressOptions()).toEqual({})
})
