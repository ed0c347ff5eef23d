import { EventEmitter } from 'node:events'
import { causeOf, ErrorCode, errorFrom, type VyraError } from '../../shared/errors.ts'
import { KEYBINDING_ACTIONS } from '../../shared/keys/actions.ts'
import { normalizeBinding, VK } from '../../shared/keys/binding.ts'
import { configGet, loadKeyBindings, onConfigChanged } from '../settings/config-service.ts'
import type { HookEvents } from '../system/desktop-input.ts'
import { acquireGlobalInputHook, onceHookIsAllowed, onGlobalInput } from '../system/global-input-hook.ts'
import { readMouseButton, VK_TO_UIOHOOK } from '../system/key-codes.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { type ChordClock, type ChordEntry, ChordStateMachine } from './chord-machine.ts'
import { Keyboard, keyOf } from './keyboard.ts'
import { SystemAccelerators } from './system-accelerators.ts'

const log = getLogger('KeyBindingService')

const systemClock: ChordClock = {
  now: steadyNow,
  schedule(callback, delayMs) {
    const timer = setTimeout(callback, delayMs).unref()
    return () => clearTimeout(timer)
  },
}

type ServiceEvents = {
  triggered: [KeyBindingTriggerEvent]
  error: [{ error: VyraError }]
}

/** The global shortcuts at work: hook events in, "triggered" events out. */
export class KeyBindingService extends EventEmitter<ServiceEvents> {
  readonly keyboard = new Keyboard()
  readonly #machine = new ChordStateMachine({
    clock: systemClock,
    onTrigger: (event) => this.#publish(event),
    isHandsFree: () => this.#isHandsFree(),
    debug: (text) => log.debug(text),
  })
  readonly #accelerators = new SystemAccelerators({
    isHeld: (binding) => this.#machine.isHeld(binding),
    onMissedPress: (event) => {
      // On a busy machine the hook tells of it after all.
      this.keyboard.ignoreNextPress(event.binding.code)
      this.#publish(event)
    },
  })
  #isHandsFree = () => false
  #bindings: ChordEntry[] = []
  #isPaused = false
  #releases: (() => void)[] = []
  #startError: VyraError | null = null
  #stopWaiting = () => {}

  get isRunning(): boolean {
    return this.#releases.length > 0
  }

  /** Why the last start failed; null after a start that worked, and before the first. */
  get startError(): VyraError | null {
    return this.#startError
  }

  /** Whether a key of a binding is down now, as during a dictation. */
  get isHolding(): boolean {
    return this.#machine.isHolding
  }

  get registeredBindingCount(): number {
    return this.#machine.registeredBindingCount
  }

  /** Returns normally when the hook can't be started; `isRunning` and `startError` tell. */
  start(): void {
    if (this.isRunning) {
      log.warn('KeyBindingService already running')
      return
    }
    try {
      this.#attach()
    } catch (thrown) {
      this.#detach()
      const error = errorFrom(thrown, ErrorCode.HotkeyHookInitFailed, 'Failed to start uiohook')
      this.#startError = error
      log.error(error.message)
      this.#stopWaiting()
      this.#stopWaiting = onceHookIsAllowed(() => {
        // They may have been switched off meanwhile.
        this.loadFromConfig()
        this.start()
      })
      // An "error" that nobody listens to would throw.
      if (this.listenerCount('error') > 0) this.emit('error', { error })
      return
    }
    this.#startError = null
    log.info('Key binding listeners attached to global input hook')
  }

  stop(): void {
    if (!this.isRunning) return
    this.#detach()
    this.#machine.releaseAll()
    this.keyboard.forgetHeldKeys()
    log.info('uiohook stopped')
  }

  dispose(): void {
    this.#stopWaiting()
    this.stop()
    this.#load([])
    this.removeAllListeners()
    log.info('KeyBindingService disposed')
  }

  loadFromConfig(): void {
    if (!configGet('hotkeyEnabled')) {
      this.#load([])
      log.info('Key bindings disabled in config')
      return
    }
    this.#load(readBindings())
    log.info(
      `Loaded ${this.registeredBindingCount} key binding(s) from config for ${KEYBINDING_ACTIONS.length} action(s)`,
    )
  }

  /** Tells whether a dictation goes on without a held key. */
  setHandsFreeSource(isHandsFree: () => boolean): void {
    this.#isHandsFree = isHandsFree
  }

  /** Keeps the suggestion shortcuts from the focused application while a suggestion is on the screen. */
  setSuggestionCaptureActive(active: boolean): void {
    this.#accelerators.setCaptureWanted(active)
  }

  /** While a page records a new shortcut, pressing it must not start what it does now. */
  setPaused(isPaused: boolean): void {
    this.#isPaused = isPaused
    this.#machine.releaseAll()
    this.#syncAccelerators()
  }

  #attach(): void {
    this.#releases.push(
      onGlobalInput('keydown', (event) => this.#onKeyDown(event)),
      onGlobalInput('keyup', (event) => this.#onKeyUp(event)),
      onGlobalInput('mousedown', (event) => this.#onMouseDown(event)),
      onGlobalInput('mouseup', (event) => this.#onMouseUp(event)),
      onConfigChanged(({ key }) => {
        if (key === 'suggestionEnabled') this.#syncAccelerators()
      }),
    )
    this.#releases.push(acquireGlobalInputHook())
    this.#syncAccelerators()
  }

  #detach(): void {
    for (const release of this.#releases.splice(0)) {
      try {
        release()
      } catch (thrown) {
        log.error(`Failed to stop uiohook: ${causeOf(thrown)}`)
      }
    }
    this.#syncAccelerators()
  }

  #load(bindings: ChordEntry[]): void {
    // The key of a recording that is going on may no longer be bound, and nothing else would end it.
    this.#machine.releaseAll()
    this.#bindings = bindings
    this.#machine.setBindings(bindings)
    this.#syncAccelerators()
  }

  #syncAccelerators(): void {
    this.#accelerators.sync(this.isRunning && !this.#isPaused ? this.#bindings : [])
  }

  #onKeyDown(event: HookEvents['keydown']): void {
    const press = this.keyboard.keyDown(event)
    if (!press || this.#isPaused) return
    // Terminals paste with Shift+Insert, Macs with Cmd+V. Other shortcuts there have the Option key.
    const isPaste = press.vk === VK.Insert || (event.metaKey && press.vk === VK.V)
    // On Windows AltGr shows itself as Ctrl and Alt.
    const isShortcut = isPaste || (event.ctrlKey && !(event.altKey && process.platform === 'win32'))
    this.#machine.noteKeyDown(press.vk, isShortcut)
    if (press.key) this.#machine.keyDown(press.key, { isForTyping: press.isForTyping, struckAt: struckAt(event) })
  }

  #onKeyUp(event: HookEvents['keyup']): void {
    const code = this.keyboard.keyUp(event)
    if (code !== null) this.#machine.keyUp({ device: 'keyboard', code })
  }

  #onMouseDown(event: HookEvents['mousedown']): void {
    const button = readMouseButton(event)
    if (button === null || this.#isPaused) return
    this.#machine.keyDown(keyOf('mouse', button, event), { struckAt: struckAt(event) })
  }

  #onMouseUp(event: HookEvents['mouseup']): void {
    const code = readMouseButton(event)
    if (code !== null) this.#machine.keyUp({ device: 'mouse', code })
  }

  #publish(event: KeyBindingTriggerEvent): void {
    if (event.type === 'pressed') this.#accelerators.notePressed(event.actionId)
    for (const listener of this.rawListeners('triggered')) {
      try {
        listener.call(this, event)
      } catch (thrown) {
        // One feature's fault must not keep a release from another.
        log.error(`A listener failed at "${event.actionId}": ${causeOf(thrown)}`)
      }
    }
  }
}

function readBindings(): ChordEntry[] {
  const map = loadKeyBindings()
  return KEYBINDING_ACTIONS.flatMap(({ id, holdMode, doublePress }) =>
    map[id]
      .map(normalizeBinding)
      .filter(({ device, code }) => {
        if (device === 'mouse' || VK_TO_UIOHOOK.has(code)) return true
        log.warn(
          `Key code 0x${code.toString(16)} has no uiohook equivalent — binding for action "${id}" is not registered`,
        )
        return false
      })
      .map((binding) => ({ actionId: id, holdMode, doublePress, binding })),
  )
}

/** In milliseconds; macOS counts in units that depend on the machine. */
function struckAt({ time }: { time: number }): number | undefined {
  return process.platform === 'darwin' ? undefined : time
}

let service: KeyBindingService | undefined

export function getKeyBindingService(): KeyBindingService {
  service ??= new KeyBindingService()
  return service
}
