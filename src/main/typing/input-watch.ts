import { isModifierKeyCode } from '../../shared/keys/binding.ts'
import {
  classifyKeyStroke,
  type HeldModifiers,
  isSuggestionChord,
  isTypingKind,
  writesCharacter,
} from '../../shared/typing/key-kinds.ts'
import { HANGUL_TOGGLE_KEYCODE, type TerminalKeystrokeTracker } from '../../shared/typing/terminal/keystroke-tracker.ts'
import type { HookKeyEvent } from '../system/desktop-input.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'
import { HANJA_KEY, uiohookCodeToVk } from '../system/key-codes.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { ActivityCounter } from './activity-counter.ts'
import type { AnnouncedKeys } from './announced-keys.ts'
import type { FocusedField } from './focused-field.ts'
import type { ForegroundWatch } from './foreground-watch.ts'
import type { HandState } from './hand-state.ts'
import { MouseTravel } from './mouse-travel.ts'
import { isCollecting } from './observation-mode.ts'
import type { ReadingSchedule } from './reading-schedule.ts'

interface InputWatchParts {
  hands: HandState
  foreground: ForegroundWatch
  announcedKeys: AnnouncedKeys
  terminal: TerminalKeystrokeTracker
  activity: ActivityCounter
  schedule: ReadingSchedule
  field: FocusedField
  isSuggestionShown: () => boolean
}

const ACTIVE_IDLE_TIMEOUT_MS = 60_000
const ACTIVE_CREDIT_MS = 250
/** After this long the user may have changed to another window. */
const FOREGROUND_DOUBT_MS = 250

/** Hears the desktop's keys and mouse, and keeps of each no more than its kind. */
export class InputWatch {
  readonly #parts: InputWatchParts
  readonly #mouse = new MouseTravel()
  #always: (() => void)[] = []
  #whileCollecting: (() => void)[] = []
  #lastEventAt = 0
  #lastKeyboardAt = 0

  constructor(parts: InputWatchParts) {
    this.#parts = parts
  }

  start(): void {
    this.#always = [
      onGlobalInput('keydown', (event) => this.#onKeyDown(event)),
      onGlobalInput('mousedown', (event) => this.#onMouseDown(event)),
      onGlobalInput('mouseup', (event) => {
        this.#parts.hands.revision += 1
        this.#mouse.release(event)
        if (this.#parts.isSuggestionShown()) this.#parts.schedule.afterMouseUp()
      }),
    ]
  }

  stop(): void {
    for (const release of this.#always.splice(0)) release()
    this.countPointer(false)
  }

  /** Moves come a thousand times a second, so they are heard with the user's consent only. */
  countPointer(isOn: boolean): void {
    if (!isOn) for (const release of this.#whileCollecting.splice(0)) release()
    else if (this.#whileCollecting.length === 0) {
      this.#whileCollecting = [
        onGlobalInput('mousemove', (event) => {
          const travel = this.#mouse.move(event)
          if (travel) this.#countPointerEvent(travel)
        }),
        onGlobalInput('wheel', ({ rotation }) => {
          this.#parts.hands.revision += 1
          this.#countPointerEvent({ scrollTicks: Math.max(1, Math.abs(rotation || 0)) })
        }),
      ]
    }
  }

  #onKeyDown(event: HookKeyEvent): void {
    const { keycode } = event
    // Text that was sent as characters has no key.
    if (keycode === 0) return
    const { hands, foreground, announcedKeys, terminal, schedule } = this.#parts
    const held: HeldModifiers = {
      ctrl: event.ctrlKey === true,
      alt: event.altKey === true,
      shift: event.shiftKey === true,
      meta: event.metaKey === true,
    }
    const now = steadyNow()
    // Elsewhere the keys of the Korean input method count as the right Alt and Ctrl keys that they are on the keyboard.
    const vk = keycode === HANGUL_TOGGLE_KEYCODE || keycode === HANJA_KEY ? null : uiohookCodeToVk(keycode)
    if (announcedKeys.take(vk, held.ctrl, now)) {
      hands.revision += 1
      if (!announcedKeys.isWaiting(now)) schedule.afterKey(foreground.current.appName)
      return
    }
    if (vk !== null && isModifierKeyCode(vk)) return
    if (isSuggestionChord(vk, held)) {
      hands.lastSuggestionChordAt = now
      return
    }

    hands.revision += 1
    this.#register(now, true)
    const { appName, hwnd, windowTitle } = foreground.current
    if (foreground.isExcluded) {
      hands.lastKeyAt = now
      return
    }
    const isShortcut = held.ctrl || held.alt || held.meta
    const kind = vk === null ? (isShortcut ? 'shortcut' : 'ime') : classifyKeyStroke(vk, held)
    if (kind === 'shortcut') this.#count({ shortcuts: 1 })
    else this.#count({ keystrokes: 1, backspaces: kind === 'backspace' ? 1 : 0 })
    hands.lastKeyAt = now
    hands.lastKeyKind = kind
    hands.unreadKeys = writesCharacter(kind) ? hands.unreadKeys + 1 : 0
    if (isTypingKind(kind)) {
      hands.typedKeys += 1
      hands.lastTypedAt = now
      hands.lastTypedWindow = hwnd
      hands.typedInFocus = true
    } else if (kind === 'shortcut') hands.typedInFocus = false
    hands.mayBeComposing = keycode !== HANGUL_TOGGLE_KEYCODE && (kind === 'ime' || kind === 'letter')
    terminal.onKeyDown({ hwnd, windowTitle, vk, rawKeycode: keycode, ...held, now })
    schedule.afterKey(appName, kind, held.shift)
    if (this.#parts.isSuggestionShown()) schedule.afterKeyUnderSuggestion()
  }

  #onMouseDown(event: { x: number; y: number; button: unknown }): void {
    const { hands, foreground, field, terminal } = this.#parts
    const now = steadyNow()
    hands.revision += 1
    this.#countPointerEvent(this.#mouse.press(event, now))
    hands.lastClickAt = now
    hands.unreadKeys = 0
    hands.typedInFocus = false
    hands.mayBeComposing = false
    field.expectNewField()
    terminal.onPointerOrFocusChange(foreground.current.hwnd)
  }

  #countPointerEvent(counts: Parameters<ActivityCounter['add']>[1]): void {
    this.#register(steadyNow(), false)
    this.#count(counts)
  }

  #count(counts: Parameters<ActivityCounter['add']>[1]): void {
    const { activity, foreground } = this.#parts
    if (isCollecting() && !foreground.isExcluded) activity.add(foreground.current.appName, counts)
  }

  /** Books the time since the last event to the application in which it passed. */
  #register(now: number, isKeyboard: boolean): void {
    const { hands, foreground } = this.#parts
    const gap = this.#lastEventAt > 0 ? now - this.#lastEventAt : 0
    const isActive = gap > 0 && gap <= ACTIVE_IDLE_TIMEOUT_MS
    if (isActive) this.#count({ activeMs: gap })
    else if (isKeyboard && this.#lastKeyboardAt > 0) this.#count({ activeMs: ACTIVE_CREDIT_MS })
    if (isKeyboard) this.#lastKeyboardAt = now
    this.#lastEventAt = now
    const isDoubtful =
      gap >= FOREGROUND_DOUBT_MS || hands.lastClickAt > hands.lastKeyAt || hands.lastKeyKind === 'shortcut'
    foreground.sample(now, { force: isKeyboard && isDoubtful })
  }
}
