import { TIMING } from '../../shared/constants.ts'
import { bindingKey, kb, VK } from '../../shared/keys/binding.ts'
import { getFocusedWindow } from '../system/focused-window.ts'
import { isForegroundKoreanIme } from '../system/foreground-window.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'
import { uiohookCodeToVk } from '../system/key-codes.ts'
import { sendWin32KoreanModeKey } from '../system/win32/send-input.ts'
import { pressKoreanModeKeyOnX11 } from '../system/x11/keys.ts'
import { TYPING_KEY_GRACE_MS } from './chord-machine.ts'
import type { KeyBindingService } from './key-binding-service.ts'
import { type TypingMode, TypingModeMemory } from './typing-mode-memory.ts'

/** With another modifier it means nothing to an input method. */
const MODE_KEY = bindingKey(kb(VK.AltRight))
/** Who holds it for so long means no typing: anything shorter is no dictation either. */
const DICTATION_MS = TYPING_KEY_GRACE_MS + TIMING.MIN_AUDIO_DURATION
/** An input method may take the key when it comes up. */
const MODE_CHANGES_MS = 50

/**
 * The right Alt key of Korean keyboards changes between Korean and English, also when it is held for a dictation: the
 * next words would be written in the other script. So it is pressed once more.
 */
export function keepTypingMode(keys: KeyBindingService): void {
  let presses = 0
  const memory = new TypingModeMemory(() =>
    // Nobody tells it on an X display, but there it changes with each press, also the repeats of a held key.
    process.platform === 'linux' ? { window: 0, isKorean: presses % 2 === 1 } : readTypingMode(),
  )
  onGlobalInput('mousedown', () => memory.noteInput())
  onGlobalInput('keydown', ({ keycode }) => {
    if (uiohookCodeToVk(keycode) !== VK.AltRight) return memory.noteInput()
    presses += 1
    memory.keyDown()
  })
  onGlobalInput('keyup', ({ keycode }) => {
    if (uiohookCodeToVk(keycode) === VK.AltRight) memory.keyUp()
  })
  keys.on('triggered', ({ type, binding, isDoublePress, durationMs }) => {
    if (type !== 'released' || bindingKey(binding) !== MODE_KEY) return
    // A tap is told of only where it ends what went on hands-free. Many press twice then, which changes the mode back.
    const isTap = durationMs < TYPING_KEY_GRACE_MS
    if (!isTap && !isDoublePress && durationMs < DICTATION_MS) return
    const giveBack = () => {
      if (memory.isChanged() && pressModeKey()) keys.keyboard.ignoreNextPress(VK.AltRight)
    }
    setTimeout(giveBack, isTap ? TIMING.DOUBLE_PRESS_DURATION : MODE_CHANGES_MS)
  })
}

const pressModeKey = () => (process.platform === 'linux' ? pressKoreanModeKeyOnX11() : sendWin32KoreanModeKey())

function readTypingMode(): TypingMode {
  const window = process.platform === 'win32' ? getFocusedWindow() : null
  const isKorean = window && isForegroundKoreanIme(window)
  return window && typeof isKorean === 'boolean' ? { window, isKorean } : null
}
