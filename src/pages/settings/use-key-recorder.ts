import { useCallback, useEffect, useRef, useState } from 'react'
import {
  isModifierKeyCode,
  type KeyBinding,
  type ModifierFlag,
  MouseButton,
  normalizeBinding,
  VK,
} from '../../shared/keys/binding.ts'
import { codeInLayout } from '../keys/keyboard-layout.ts'

const MODIFIER_COMMIT_DELAY_MS = 500

/** The browser numbers the middle and the right button the other way round. */
const BROWSER_BUTTON_TO_MOUSE: Record<number, number> = {
  0: MouseButton.Left,
  1: MouseButton.Middle,
  2: MouseButton.Right,
  3: MouseButton.Back,
  4: MouseButton.Forward,
}

/** The browser reports the left and the right key of a pair under one code; shortcuts tell them apart. */
const PAIRED_KEYS: Record<number, readonly [left: number, right: number]> = {
  16: [160, 161],
  17: [162, 163],
  18: [164, 165],
  93: [93, 92],
}
const RIGHT_HAND_KEY = 2

/**
 * A Korean layout makes the right Alt and Ctrl keys the Hangul and Hanja keys, others the first one AltGr,
 * all under codes that no shortcut has. Keyboards that have the Korean keys beside them count them as the same.
 */
const RENAMED_KEYS: Record<string, number> = {
  AltRight: VK.AltRight,
  ControlRight: VK.CtrlRight,
  Lang1: VK.AltRight,
  Lang2: VK.CtrlRight,
}

function resolveKeyCode(event: KeyboardEvent): number {
  const renamed = RENAMED_KEYS[event.code] ?? codeInLayout(event.code)
  if (renamed) return renamed
  const code = event.keyCode || event.which
  return PAIRED_KEYS[code]?.[event.location === RIGHT_HAND_KEY ? 1 : 0] ?? code
}

type Modifiers = Record<ModifierFlag, boolean>

function modifiersOf(event: Pick<MouseEvent, 'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey'>): Modifiers {
  return { ctrl: event.ctrlKey, alt: event.altKey, shift: event.shiftKey, meta: event.metaKey }
}

/** The first held key that is no modifier is the main key; among modifiers alone it is the last one. */
function buildBinding(codes: readonly number[], modifiers: Modifiers): KeyBinding {
  const code = codes.find((held) => !isModifierKeyCode(held)) ?? codes.at(-1) ?? 0
  return normalizeBinding({ device: 'keyboard', code, ...modifiers })
}

/** Records one chord or mouse button while `active`. No key that is being recorded acts on the page. */
export function useKeyRecorder(active: boolean) {
  const [recorded, setRecorded] = useState<KeyBinding | null>(null)
  const [preview, setPreview] = useState<KeyBinding | null>(null)
  const chord = useRef<{ held: number[]; pending: KeyBinding | null }>({ held: [], pending: null })
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const clear = useCallback((next: KeyBinding | null = null) => {
    clearTimeout(timer.current)
    chord.current = { held: [], pending: null }
    setPreview(null)
    setRecorded(next)
  }, [])
  useEffect(() => () => clearTimeout(timer.current), [])

  useEffect(() => {
    if (!active) return
    const swallow = (event: KeyboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    if (recorded) {
      // The key that was recorded may still be held: its repeats must not press the button that has the focus now.
      const onRepeat = (event: KeyboardEvent) => event.repeat && swallow(event)
      window.addEventListener('keydown', onRepeat, true)
      return () => window.removeEventListener('keydown', onRepeat, true)
    }
    const onKeyDown = (event: KeyboardEvent) => {
      swallow(event)
      // As the Enter that opened this and is still held.
      if (event.repeat) return
      clearTimeout(timer.current)
      const code = resolveKeyCode(event)
      const { held } = chord.current
      if (held.includes(code)) return
      held.push(code)
      const binding = buildBinding(held, modifiersOf(event))
      chord.current.pending = binding
      setPreview(binding)
      if (!isModifierKeyCode(code)) clear(binding)
    }
    const onKeyUp = (event: KeyboardEvent) => {
      swallow(event)
      const current = chord.current
      current.held = current.held.filter((code) => code !== resolveKeyCode(event))
      if (current.held.length > 0 || !current.pending) return
      const { pending } = current
      current.pending = null
      timer.current = setTimeout(() => clear(pending), MODIFIER_COMMIT_DELAY_MS)
    }
    /** Keys released elsewhere are never reported as released here. */
    const onBlur = () => clear()
    window.addEventListener('keydown', onKeyDown, true)
    window.addEventListener('keyup', onKeyUp, true)
    window.addEventListener('blur', onBlur)
    return () => {
      window.removeEventListener('keydown', onKeyDown, true)
      window.removeEventListener('keyup', onKeyUp, true)
      window.removeEventListener('blur', onBlur)
    }
  }, [active, recorded, clear])

  const onMouseDown = (event: React.MouseEvent) => {
    const code = BROWSER_BUTTON_TO_MOUSE[event.button]
    if (recorded || code === undefined) return
    event.preventDefault()
    event.stopPropagation()
    clear(normalizeBinding({ device: 'mouse', code, ...modifiersOf(event) }))
  }

  return { recorded, preview, clear: () => clear(), onMouseDown }
}
