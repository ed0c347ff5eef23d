import { TIMING } from '../../shared/constants.ts'
import type { KeyBindingActionId } from '../../shared/keys/actions.ts'
import { bindingKey, isModifierKeyCode, type KeyBinding, normalizeBinding } from '../../shared/keys/binding.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import {
  type ChordComponent,
  isAltGrShapedBinding,
  isChordComponentOf,
  toReleasedComponent,
} from './chord-components.ts'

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
  isHandsFree?(): boolean
  debug?(text: string): void
  doublePressWindowMs?: number
  altGrGraceMs?: number
}

export interface ChordBinding {
  actionId: KeyBindingActionId
  holdMode: boolean
  doublePress: boolean
  binding: KeyBinding
}

interface ChordEntry extends ChordBinding {
  altGrShaped: boolean
}

interface ChordTrigger {
  entry: ChordEntry
  key: string
  isDoublePress: boolean
  /** Its key also writes characters or changes the typing mode. */
  isForTyping: boolean
  pressedAt: number
  releasedAt?: number
  struckAt: number
  status: 'emitted' | 'pending' | 'cancelled'
  cancelTimer?: () => void
}

interface Press {
  startedAt: number
  triggers: ChordTrigger[]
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

  #entries = new Map<string, ChordEntry[]>()
  /** Presses that have had no release yet. */
  readonly #held = new Map<string, Press>()
  /** When a key was struck for what may be the first half of a double press. */
  readonly #lastPresses = new Map<string, number>()
  readonly #pending = new Set<ChordTrigger>()

  constructor(options: ChordMachineOptions) {
    this.#clock = options.clock
    this.#onTrigger = options.onTrigger
    this.#isHandsFree = options.isHandsFree ?? (() => false)
    this.#debug = options.debug ?? (() => {})
    this.#doublePressWindowMs = options.doublePressWindowMs ?? TIMING.DOUBLE_PRESS_DURATION
    this.#altGrGraceMs = options.altGrGraceMs ?? TYPING_KEY_GRACE_MS
  }

  /** Distinct keys, not actions: several actions may share one. */
  get registeredBindingCount(): number {
    return this.#entries.size
  }

  isHeld(binding: KeyBinding): boolean {
    return this.#held.has(bindingKey(binding))
  }

  get isHolding(): boolean {
    return this.#held.size > 0
  }

  setBindings(bindings: readonly ChordBinding[]): void {
    this.reset()
    const entries = new Map<string, ChordEntry[]>()
    for (const given of bindings) {
      const binding = normalizeBinding(given.binding)
      const key = bindingKey(binding)
      const sharing = entries.get(key) ?? []
      if (sharing.some((entry) => entry.actionId === given.actionId)) continue
      sharing.push({ ...given, binding, altGrShaped: isAltGrShapedBinding(binding) })
      entries.set(key, sharing)
    }
    this.#entries = entries
  }

  /** Every keyboard press, bound or not, before `keyDown`: a character ends the doubt about AltGr. */
  noteKeyDown(vk: number | null): void {
    if (vk !== null && isModifierKeyCode(vk)) return
    for (const trigger of this.#pending) this.#cancel(trigger)
  }

  /** `struckAt` is the keyboard's own time: after a standstill, old presses arrive all at once. */
  keyDown(
    eventKey: string,
    { isForTyping = false, struckAt = this.#clock.now() }: { isForTyping?: boolean; struckAt?: number } = {},
  ): void {
    const entries = this.#entries.get(eventKey)
    // A held key repeats its press; only the first one counts.
    if (!entries || this.#held.has(eventKey)) return
    const now = this.#clock.now()
    for (const trigger of this.#pending) if (trigger.key !== eventKey) this.#cancel(trigger)

    const isDoublePress = this.#completesDoublePress(eventKey, entries, struckAt)
    const triggers = entries
      .filter((entry) => entry.doublePress === isDoublePress)
      .map(
        (entry): ChordTrigger => ({
          entry,
          key: eventKey,
          isDoublePress,
          isForTyping,
          pressedAt: now,
          struckAt,
          status: 'emitted',
        }),
      )
    this.#held.set(eventKey, { startedAt: now, triggers })
    for (const trigger of triggers) {
      this.#debug(`Key binding pressed: "${trigger.entry.actionId}" (double=${isDoublePress})`)
      if (trigger.entry.altGrShaped || isForTyping) this.#defer(trigger)
      else this.#emit(trigger, 'pressed', now, 0)
    }
  }

  /**
   * Ends every held binding that the released key or button belongs to. An exact match isn't enough:
   * the modifiers may have been let go first, or more of them pressed since.
   */
  keyUp(eventKey: string | null, released: number | ChordComponent | null | undefined): void {
    if (this.#held.size === 0) return
    if (eventKey !== null) this.#release(eventKey)
    const component = toReleasedComponent(released)
    if (!component) return
    // In the order of the bindings, whichever was pressed first.
    for (const [key, [first]] of this.#entries) {
      if (first && this.#held.has(key) && isChordComponentOf(component, first.binding)) this.#release(key)
    }
  }

  /** For moments after which no releases arrive, as when the screen locks. */
  releaseAll(): void {
    for (const trigger of this.#pending) this.#drop(trigger)
    for (const key of this.#entries.keys()) this.#release(key)
    this.reset()
  }

  /** Forgets everything held or held back, without an event. */
  reset(): void {
    for (const trigger of this.#pending) trigger.cancelTimer?.()
    this.#pending.clear()
    this.#held.clear()
    this.#lastPresses.clear()
  }

  #completesDoublePress(key: string, entries: readonly ChordEntry[], struckAt: number): boolean {
    if (!entries.some((entry) => entry.doublePress)) return false
    const last = this.#lastPresses.get(key)
    const isDoublePress = last !== undefined && Math.abs(struckAt - last) < this.#doublePressWindowMs
    if (isDoublePress) this.#lastPresses.delete(key)
    else this.#lastPresses.set(key, struckAt)
    return isDoublePress
  }

  #defer(trigger: ChordTrigger): void {
    trigger.status = 'pending'
    this.#pending.add(trigger)
    trigger.cancelTimer = this.#clock.schedule(() => {
      if (!this.#pending.delete(trigger)) return
      trigger.status = 'emitted'
      this.#debug(`AltGr 형태 트리거 유예 후 발동: "${trigger.entry.actionId}"`)
      this.#emit(trigger, 'pressed', trigger.pressedAt, 0)
      const { releasedAt } = trigger
      if (releasedAt !== undefined) this.#emit(trigger, 'released', releasedAt, releasedAt - trigger.pressedAt)
    }, this.#altGrGraceMs)
  }

  #cancel(trigger: ChordTrigger): void {
    this.#drop(trigger)
    // A press that typed a character can't be the first half of a double press.
    if (this.#lastPresses.get(trigger.key) === trigger.struckAt) this.#lastPresses.delete(trigger.key)
    this.#debug(`AltGr 형태 보류 트리거 취소 (다른 키가 이어짐): "${trigger.entry.actionId}"`)
  }

  #drop(trigger: ChordTrigger): void {
    trigger.cancelTimer?.()
    trigger.status = 'cancelled'
    this.#pending.delete(trigger)
  }

  #release(key: string): void {
    const press = this.#held.get(key)
    if (!press) return
    this.#held.delete(key)
    const now = this.#clock.now()
    const durationMs = now - press.startedAt
    for (const trigger of press.triggers) {
      const { actionId } = trigger.entry
      if (trigger.status === 'cancelled') {
        this.#debug(`AltGr 보류가 취소된 바인딩의 released 는 내보내지 않는다: "${actionId}"`)
        continue
      }
      if (trigger.status === 'pending' && trigger.isForTyping) {
        // A tap is meant for the typing. At most it ends what goes on hands-free, unless a character follows.
        if (this.#isHandsFree()) trigger.releasedAt = now
        else this.#drop(trigger)
        continue
      }
      if (trigger.status === 'pending') {
        trigger.cancelTimer?.()
        this.#pending.delete(trigger)
        trigger.status = 'emitted'
        this.#emit(trigger, 'pressed', trigger.pressedAt, 0)
      }
      this.#debug(`Key binding released: "${actionId}" (duration=${durationMs}ms)`)
      this.#emit(trigger, 'released', now, durationMs)
    }
  }

  #emit(trigger: ChordTrigger, type: KeyBindingTriggerEvent['type'], timestamp: number, durationMs: number): void {
    const { actionId, holdMode, binding } = trigger.entry
    const { isDoublePress } = trigger
    this.#onTrigger({ actionId, type, isDoublePress, holdMode, timestamp, durationMs, binding: { ...binding } })
  }
}
