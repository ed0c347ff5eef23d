import { causeOf } from '../../shared/errors.ts'
import { type BindingDevice, bindingKey, VK } from '../../shared/keys/binding.ts'
import type { HookKeyEvent } from '../system/desktop-input.ts'
import { HANGUL_KEY, uiohookCodeToVk } from '../system/key-codes.ts'
import { getLogger } from '../system/logger.ts'
import type { ModifierFlags } from '../system/modifier-flags.ts'
import { bindAltGrCharacters } from '../system/win32/input-state.ts'
import { isRightAltForTypingOnX11 } from '../system/x11/keys.ts'
import { AltGrPressDetector } from './alt-gr-press-detector.ts'

const log = getLogger('Keyboard')

interface KeyPress {
  /** Null for a key that no binding can have. */
  vk: number | null
  /** The key of the binding that it would fire; null when it writes a character with AltGr. */
  key: string | null
  /** Its key also writes characters or changes the typing mode. */
  isForTyping: boolean
}

/** Reads the hook's key events as their user means them: by the layout, AltGr as one key, and a held key once. */
export class Keyboard {
  readonly #held = new Set<number>()
  readonly #altGr = new AltGrPressDetector()
  /** Of the letters and signs that are not where an American keyboard has them. */
  #layout: ReadonlyMap<number, number> = new Map()

  setLayout(codes: readonly [place: number, code: number][]): void {
    this.#layout = new Map(codes)
  }

  /** Null when a held key repeats its press. */
  keyDown(event: HookKeyEvent): KeyPress | null {
    const vk = this.#codeOf(event)
    // Every platform's presses pass the detector, but only Windows makes up a Left Ctrl.
    const isAltGr = this.#altGr.keyDown(vk, event.time) && process.platform === 'win32'
    if (vk === null) return { vk, key: null, isForTyping: false }
    if (this.#held.has(vk)) return null
    this.#held.add(vk)
    if (vk !== VK.AltRight) {
      const isCharacter = this.#altGr.isHeld && writesWithAltGr(vk, event)
      return { vk, key: isCharacter ? null : keyOf('keyboard', vk, event), isForTyping: false }
    }
    const ctrlKey = event.ctrlKey && !isAltGr
    return {
      vk,
      key: keyOf('keyboard', vk, { ...event, ctrlKey }),
      isForTyping: !ctrlKey && (isAltGr || isRightAltForTyping(event)),
    }
  }

  keyUp(event: HookKeyEvent): number | null {
    const vk = this.#codeOf(event)
    this.#altGr.keyUp(vk)
    if (vk !== null) this.#held.delete(vk)
    return vk
  }

  /** The program presses this key itself, or knows of its press already. */
  ignoreNextPress(vk: number): void {
    this.#held.add(vk)
  }

  /** Nothing tells of their releases from now on. */
  forgetHeldKeys(): void {
    this.#held.clear()
    this.#altGr.reset()
  }

  #codeOf({ keycode }: HookKeyEvent): number | null {
    const vk = uiohookCodeToVk(keycode)
    return vk === null ? null : (this.#layout.get(vk) ?? vk)
  }
}

/** The key of the binding that fires by these modifiers. */
export function keyOf(device: BindingDevice, code: number, held: ModifierFlags): string {
  return bindingKey({ device, code, ctrl: held.ctrlKey, alt: held.altKey, shift: held.shiftKey, meta: held.metaKey })
}

/** On Windows AltGr shows itself by its Ctrl. */
function isRightAltForTyping({ keycode }: HookKeyEvent): boolean {
  if (process.platform === 'linux') return isRightAltForTypingOnX11()
  return process.platform === 'darwin' || keycode === HANGUL_KEY
}

let altGrCharacters: ReturnType<typeof bindAltGrCharacters> | undefined

/** On Windows "ó" is typed with what looks like Ctrl, Alt and O. */
function writesWithAltGr(vk: number, { shiftKey }: HookKeyEvent): boolean {
  if (process.platform !== 'win32') return false
  try {
    altGrCharacters ??= bindAltGrCharacters()
    return altGrCharacters(vk, shiftKey)
  } catch (thrown) {
    log.warn(`What AltGr writes is unknown: ${causeOf(thrown)}`)
    return false
  }
}
