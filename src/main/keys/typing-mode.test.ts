import { expect, test, vi } from 'vitest'
import { kb, VK } from '../../shared/keys/binding.ts'
import { tellOfInput } from '../system/global-input-hook.ts'
import { VK_TO_UIOHOOK } from '../system/key-codes.ts'
import { pressKoreanModeKeyOnX11 } from '../system/x11/keys.ts'
import { KeyBindingService } from './key-binding-service.ts'
import { keepTypingMode } from './typing-mode.ts'

vi.mock('../system/x11/keys.ts', () => ({ pressKoreanModeKeyOnX11: vi.fn(() => true) }))

type Press = [heldFor: number, repeats?: number]

test.each<[string, Press[], fired: { isDoublePress: boolean }, isGivenBack: boolean]>([
  ['a hold', [[1900]], { isDoublePress: false }, true],
  ['a hold that repeated once', [[1900, 1]], { isDoublePress: false }, false],
  ['a slow press for the typing', [[800]], { isDoublePress: false }, false],
  ['a tap and a hold', [[80], [700]], { isDoublePress: true }, false],
])('after %s', (_, presses, { isDoublePress }, isGivenBack) => {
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
  let durationMs = 0
  for (const [heldFor, repeats = 0] of presses) {
    for (let count = 0; count <= repeats; count += 1) tell('keydown', VK.AltRight)
    vi.advanceTimersByTime(heldFor)
    tell('keyup', VK.AltRight)
    durationMs = heldFor
  }
  const action = { actionId: 'dictation', holdMode: true, binding: kb(VK.AltRight), timestamp: 0 } as const
  keys.emit('triggered', { ...action, type: 'released', isDoublePress, durationMs })
  vi.advanceTimersByTime(100)
  expect(pressKoreanModeKeyOnX11).toHaveBeenCalledTimes(isGivenBack ? 1 : 0)
})
