import { expect, test, vi } from 'vitest'
import { kb, VK } from '../../shared/keys/binding.ts'
import { tellOfInput } from '../system/global-input-hook.ts'
import { VK_TO_UIOHOOK } from '../system/key-codes.ts'
import { pressKoreanModeKeyOnX11 } from '../system/x11/keys.ts'
import { KeyBindingService } from './key-binding-service.ts'
import { keepTypingMode } from './typing-mode.ts'

vi.mock('../system/x11/keys.ts', () => ({ pressKoreanModeKeyOnX11: vi.fn(() => true) }))

type Press = [heldFor: number, fires?: 'once' | 'double press', repeats?: number]

test.each<[string, Press[], isGivenBack: boolean]>([
  ['a hold', [[1900, 'once']], true],
  ['a hold that repeated once', [[1900, 'once', 1]], false],
  ['a slow press for the typing', [[800, 'once']], false],
  ['a tap and a hold', [[80], [700, 'double press']], false],
  ['a tap that ends what went on hands-free', [[80, 'once']], true],
  ['two of them', [[80, 'once'], [80]], false],
])('after %s', (_, presses, isGivenBack) => {
  vi.useFakeTimers()
  vi.mocked(pressKoreanModeKeyOnX11).mockClear()
  const keys = new KeyBindingService()
  keepTypingMode(keys)
  const tell = (name: 'keydown' | 'keyup', vk: number) => {
    const flags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
    tellOfInput(name, { ...flags, keycode: VK_TO_UIOHOOK.get(vk) ?? 0, time: 0 })
  }
  tell('keydown', VK.A)
  vi.advanceTimersByTime(1000)
  const action = { actionId: 'dictation', holdMode: true, binding: kb(VK.AltRight), timestamp: 0 } as const
  for (const [durationMs, fires, repeats = 0] of presses) {
    for (let count = 0; count <= repeats; count += 1) tell('keydown', VK.AltRight)
    vi.advanceTimersByTime(durationMs)
    tell('keyup', VK.AltRight)
    if (fires) {
      keys.emit('triggered', { ...action, type: 'released', isDoublePress: fires === 'double press', durationMs })
    }
  }
  vi.advanceTimersByTime(1000)
  expect(pressKoreanModeKeyOnX11).toHaveBeenCalledTimes(isGivenBack ? 1 : 0)
})
