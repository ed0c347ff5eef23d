import { TIMING } from '../../shared/constants.ts'
import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import { bindingKey, isModifierKeyCode, type KeyBinding, normalizeBinding } from '../../shared/keys/binding.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { type ChordComponent, isAltGrShapedBinding, isChordComponentOf } from './chord-components.ts'

export interface ChordClock {
  /** Whole milliseconds since the epoch. */
  now(): number
  /** Runs the callback once, on the thread of the key events; answers how to prevent that. */
  schedule(callback: () => void, delayMs: number): () => void
}

interface ChordMachineOptions {
  clock: ChordClock
  onTrigger(event: KeyBindingTriggerEvent): void
  /** Whether a dictation goes on without a held key, so that a tap ends it. */
  isHandsFree(): boolean
  debug?(text: string): void
  doublePressWindowMs?: number
  altGrGraceMs?: number
}

export interface ChordEntry {
  actionId: KeyBindingActionId
  holdMode: boolean
  doublePress: boolean
  binding: KeyBinding
}

/** One press of a bound key or button. */
interface Press {
  key: string
  /** What it fires; nothing when it is the first of two, or typed a character. */
  fired: readonly ChordEntry[]
  isDoublePress: boolean
  /** Its key also writes characters or changes the typing mode. */
  isForTyping: boolean
  pressedAt: number
}

/** How long a key that also serves typing is held before it starts anything. */
export const TYPING_KEY_GRACE_MS = 280

/**
 * Turns presses and releases of bound keys into the events of their actions: which actions one press
 * fires, what a double press is, when a hold ends, and that typing with AltGr fires nothing.
 */
export class ChordStateMachine {
  readonly #clock: ChordClock
  readonly #onTrigger: (event: KeyBindingTriggerEvent) => void
  readonly #isHandsFree: () => boolean
  readonly #debug: (text: string) => void
  readonly #doublePressWindowMs: number
  readonly #altGrGraceMs: number

  #bindings = new Map<string, ChordEntry[]>()
  /** Presses that have had no release yet. */
  readonly #held = new Map<string, Press>()
  /** When a key was struck for what may be the first half of a double press. */
  readonly #lastPresses = new Map<string, number>()
  /** The last press, as long as a character may follow that it is a part of. */
  #pending: { press: Press; cancelTimer: () => void } | null = null

  constructor(options: ChordMachineOptions) {
    this.#clock = options.clock
    this.#onTrigger = options.onTrigger
    this.#isHandsFree = options.isHandsFree
    this.#debug = options.debug ?? (() => {})
    this.#doublePressWindowMs = options.doublePressWindowMs ?? TIMING.DOUBLE_PRESS_DURATION
    this.#altGrGraceMs = options.altGrGraceMs ?? TYPING_KEY_GRACE_MS
  }

  /** Distinct keys, not actions: several actions may share one. */
  get registeredBindingCount(): number {
    return this.#bindings.size
  }

  isHeld(binding: KeyBinding): boolean {
    return this.#held.has(bindingKey(binding))
  }

  get isHolding(): boolean {
    return this.#held.size > 0
  }

  setBindings(bindings: readonly ChordEntry[]): void {
    this.reset()
    this.#bindings = new Map()
    for (const given of bindings) {
      const binding = normalizeBinding(given.binding)
      const key = bindingKey(binding)
      const sharing = this.#bindings.get(key) ?? []
      if (sharing.some(({ actionId }) => actionId === given.actionId)) continue
      this.#bindings.set(key, [...sharing, { ...given, binding }])
    }
  }

  /** Every keyboard press, bound or not, before `keyDown`: a character ends the doubt about AltGr. */
  noteKeyDown(vk: number | null, isShortcut = false): void {
    if (vk !== null && isModifierKeyCode(vk)) return
    // It writes nothing, and may be the program's own that pastes the last dictation.
    if (!isShortcut || !this.#pending?.press.isForTyping) this.#cancelPending()
  }

  /** `struckAt` is the keyboard's own time: after a standstill, old presses arrive all at once. */
  keyDown(
    eventKey: string,
    { isForTyping = false, struckAt = this.#clock.now() }: { isForTyping?: boolean; struckAt?: number } = {},
  ): void {
    const bindings = this.#bindings.get(eventKey)
    // A held key repeats its press; only the first one counts.
    if (!bindings?.[0] || this.#held.has(eventKey)) return
    this.#cancelPending()
    const isDoublePress = this.#completesDoublePress(eventKey, bindings, struckAt)
    const fired = bindings.filter(({ doublePress }) => doublePress === isDoublePress)
    const press: Press = {
      key: eventKey,
      // One press ends what goes on hands-free, also where the key takes two to start it and does nothing else.
      fired: fired.length === 0 && this.#isHandsFree() ? bindings : fired,
      isDoublePress,
      isForTyping,
      pressedAt: this.#clock.now(),
    }
    this.#held.set(eventKey, press)
    if (isForTyping || isAltGrShapedBinding(bindings[0].binding)) this.#holdBack(press)
    else this.#emit('pressed', press)
  }

  /**
   * Ends every held binding that the released key or button belongs to: the modifiers may have been let go
   * first, or more of them pressed since.
   */
  keyUp(released: ChordComponent): void {
    // In the order of the bindings, whichever was pressed first.
    for (const [key, [first]] of this.#bindings) {
      if (first && isChordComponentOf(released, first.binding)) this.#release(key)
    }
  }

  /** For moments after which no releases arrive, as when the shortcuts are switched off. */
  releaseAll(): void {
    this.#cancelPending()
    for (const key of this.#held.keys()) this.#release(key)
    this.reset()
  }

  /** Forgets everything held or held back, without an event. */
  reset(): void {
    this.#endDoubt()
    this.#held.clear()
    this.#lastPresses.clear()
  }

  #completesDoublePress(key: string, bindings: readonly ChordEntry[], struckAt: number): boolean {
    if (!bindings.some(({ doublePress }) => doublePress)) return false
    const last = this.#lastPresses.get(key)
    const isDoublePress = last !== undefined && Math.abs(struckAt - last) < this.#doublePressWindowMs
    if (isDoublePress) this.#lastPresses.delete(key)
    else this.#lastPresses.set(key, struckAt)
    return isDoublePress
  }

  #holdBack(press: Press): void {
    const cancelTimer = this.#clock.schedule(() => {
      this.#endDoubt()
      this.#emit('pressed', press)
    }, this.#altGrGraceMs)
    this.#pending = { press, cancelTimer }
  }

  /** Answers the press that was held back until now. */
  #endDoubt(): Press | undefined {
    const { press, cancelTimer } = this.#pending ?? {}
    this.#pending = null
    cancelTimer?.()
    return press
  }

  #cancelPending(): void {
    const press = this.#endDoubt()
    if (!press) return
    press.fired = []
    // A press that typed a character can't be the first half of a double press.
    this.#lastPresses.delete(press.key)
    this.#debug(`AltGr 형태 보류 트리거 취소 (다른 키가 이어짐): "${press.key}"`)
  }

  #release(key: string): void {
    const press = this.#held.get(key)
    if (!press) return
    this.#held.delete(key)
    if (this.#pending?.press === press) {
      this.#endDoubt()
      // A tap of such a key is meant for the typing, and at most ends what goes on hands-free.
      if (press.isForTyping && !this.#isHandsFree()) return
      this.#emit('pressed', press)
    }
    this.#emit('released', press)
  }

  #emit(type: KeyBindingTriggerEvent['type'], { fired, isDoublePress, pressedAt }: Press): void {
    const timestamp = type === 'pressed' ? pressedAt : this.#clock.now()
    const durationMs = timestamp - pressedAt
    for (const { actionId, holdMode, binding } of fired) {
      this.#debug(`Key binding ${type}: "${actionId}" (double=${isDoublePress}, duration=${durationMs}ms)`)
      this.#onTrigger({ actionId, type, isDoublePress, holdMode, timestamp, durationMs, binding: { ...binding } })
    }
  }
}
