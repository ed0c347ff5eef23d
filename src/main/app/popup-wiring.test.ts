import { expect, test } from 'vitest'
import { pressShortcut } from '../../../desktop-stand-in/steering.ts'
import { kb } from '../../shared/keys/binding.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { tellOfInput } from '../system/global-input-hook.ts'
import { VK_TO_UIOHOOK } from '../system/key-codes.ts'
import { commandPicker } from '../windows/pickers.ts'
import { initPopupWindows } from './popup-wiring.ts'

test('a picker goes when its user types on, so that digits and Enter write again', () => {
  initInMemoryConfig()
  initPopupWindows()
  const press = (vk: number, ctrlKey = false) =>
    tellOfInput('keydown', { keycode: VK_TO_UIOHOOK.get(vk) ?? 0, ctrlKey } as Parameters<
      typeof tellOfInput<'keydown'>
    >[1])
  const binding = kb(67, { ctrl: true, shift: true })
  getKeyBindingService().emit('triggered', {
    ...{ actionId: 'command-popup', type: 'pressed', binding },
    ...{ isDoublePress: false, holdMode: false, timestamp: 0, durationMs: 0 },
  })
  press(67, true)
  press(40)
  expect(commandPicker.isVisible()).toBe(true)
  press(65)
  expect(commandPicker.isVisible()).toBe(false)
  expect(pressShortcut('3')).toBe(false)
})
