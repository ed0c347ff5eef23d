import { beforeEach, expect, test, vi } from 'vitest'
import { TypingModeMemory } from './typing-mode-memory.ts'

beforeEach(() => void vi.useFakeTimers())

type Step = 'type' | 'tap' | 'hold' | 'rest' | 'change window'

test.each<[Step[], isChanged: boolean]>([
  [['type', 'rest', 'hold'], true],
  [['type', 'rest', 'tap', 'rest', 'hold'], true],
  // Two changes: the first press of a double one, and its second.
  [['type', 'rest', 'tap', 'hold'], false],
  [['type', 'rest', 'change window', 'hold'], false],
  [['hold'], false],
])('after %j the mode is changed: %s', (steps, isChanged) => {
  const mode = { window: 1, isKorean: true as boolean }
  const memory = new TypingModeMemory(() => ({ ...mode }))
  const press = (milliseconds: number) => {
    mode.isKorean = !mode.isKorean
    memory.keyDown()
    vi.advanceTimersByTime(milliseconds)
    memory.keyUp()
  }
  const does: Record<Step, () => void> = {
    type: () => memory.noteInput(),
    tap: () => press(80),
    hold: () => press(1500),
    rest: () => void vi.advanceTimersByTime(600),
    'change window': () => {
      mode.window += 1
    },
  }
  for (const step of steps) does[step]()
  expect(memory.isChanged()).toBe(isChanged)
})
