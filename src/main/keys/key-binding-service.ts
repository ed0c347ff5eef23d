import { EventEmitter } from 'node:events'
import { powerMonitor } from 'electron'
import { causeOf, ErrorCode, errorFrom, type VyraError } from '../../shared/errors.ts'
import { KEYBINDING_ACTIONS } from '../../shared/keys/actions.ts'
import { type BindingDevice, bindingKey, type KeyBinding, normalizeBinding, VK } from '../../shared/keys/binding.ts'
import { configGet, loadKeyBindings, onConfigChanged } from '../settings/config-service.ts'
import type { HookKeyEvent } from '../system/desktop-input.ts'
import { closeForegroundMenu } from '../system/foreground-window.ts'
import { acquireGlobalInputHook, onceHookIsAllowed, onGlobalInput } from '../system/global-input-hook.ts'
import { HANGUL_KEY, readMouseButton, uiohookCodeToVk, VK_TO_UIOHOOK, virtualKeysOf } from '../system/key-codes.ts'
import { forgetHeldModifiers } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import type { ModifierFlags } from '../system/modifier-flags.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { bindAltGrCharacters } from '../system/win32/input-state.ts'
import { isAnyKeyDown } from '../system/win32/key-state.ts'
import { sendWin32IdleKey } from '../system/win32/send-input.ts'
import { isRightAltForTypingOnX11, pressIdleKeyOnX11 } from '../system/x11/keys.ts'
import { AltGrPressDetector } from './alt-gr-press-detector.ts'
import type { KeyBindingTriggerEvent } from './binding-trigger.ts'
import { type ChordBinding, type ChordClock, ChordStateMachine } from './chord-machine.ts'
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
  readonly #machine = new ChordStateMachine({
    clock: systemClock,
    onTrigger: (event) => {
      if (!this.#accelerators.isMadeUp(event)) this.#publish(event)
    },
    isHandsFree: () => this.#isHandsFree(),
    debug: (text) => log.debug(text),
  })
  readonly #altGr = new AltGrPressDetector()
  readonly #accelerators = new SystemAccelerators({
    isHeld: (binding) => this.#machine.isHeld(binding),
    onMissedPress: (event) => this.#publish(event),
  })
  #isHandsFree = () => false
  #bindings: ChordBinding[] = []
  #releases: (() => void)[] = []
  #running = false
  #startError: VyraError | null = null
  #stopWaiting = () => {}
  #captures = 0
  /** Keys that went down before the shortcuts were recorded or changed: their repeats afterwards are no presses. */
  readonly #spentKeys = new Set<number>()
  /** Of the letters and signs that are not where an American keyboard has them. */
  #layout: ReadonlyMap<number, number> = new Map()

  get isRunning(): boolean {
    return this.#running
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
    if (this.#running) {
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
    if (!this.#running) return
    this.#detach()
    this.#releaseHeldKeys()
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

  setLayout(codes: readonly [place: number, code: number][]): void {
    this.#layout = new Map(codes)
  }

  /** For a key that the program presses itself. */
  ignoreNextPress(vk: number): void {
    this.#spentKeys.add(vk)
  }

  /** Keeps the suggestion shortcuts from the focused application while a suggestion is on the screen. */
  setSuggestionCaptureActive(active: boolean): void {
    this.#accelerators.setCaptureWanted(active)
  }

  /**
   * Nothing fires until the returned function is called: a page records a new shortcut, and pressing
   * it must not start what it does now.
   */
  pauseForCapture(): () => void {
    this.#captures += 1
    if (this.#captures === 1) {
      this.#machine.releaseAll()
      this.#syncAccelerators()
    }
    let ended = false
    return () => {
      if (ended) return
      ended = true
      this.#captures -= 1
      if (this.#captures === 0) this.#syncAccelerators()
    }
  }

  #attach(): void {
    this.#releases.push(
      onGlobalInput('keydown', (event) => this.#onKeyDown(event)),
      onGlobalInput('keyup', (event) => this.#onKeyUp(event)),
      onGlobalInput('mousedown', (event) => {
        const button = readMouseButton(event)
        if (button === null || this.#captures > 0) return
        this.#machine.keyDown(keyOf('mouse', button, event), { struckAt: struckAt(event) })
      }),
      onGlobalInput('mouseup', (event) => {
        const code = readMouseButton(event)
        if (code !== null) this.#machine.keyUp(keyOf('mouse', code, event), { device: 'mouse', code })
      }),
    )
    this.#releases.push(acquireGlobalInputHook())
    this.#running = true
    this.#releases.push(
      onConfigChanged(({ key }) => {
        if (key === 'suggestionEnabled') this.#syncAccelerators()
      }),
    )
    this.#syncAccelerators()
    const onKeysSwallowed = () => this.#releaseHeldKeys()
    powerMonitor.on('lock-screen', onKeysSwallowed)
    powerMonitor.on('suspend', onKeysSwallowed)
    this.#releases.push(() => {
      powerMonitor.off('lock-screen', onKeysSwallowed)
      powerMonitor.off('suspend', onKeysSwallowed)
    })
  }

  #detach(): void {
    this.#running = false
    for (const release of this.#releases.splice(0)) {
      try {
        release()
      } catch (thrown) {
        log.error(`Failed to stop uiohook: ${causeOf(thrown)}`)
      }
    }
    this.#syncAccelerators()
  }

  #load(bindings: ChordBinding[]): void {
    // The key of a recording that is going on may no longer be bound, and nothing else would end it.
    for (const code of this.#machine.heldKeyCodes) this.#spentKeys.add(code)
    this.#machine.releaseAll()
    this.#bindings = bindings
    this.#machine.setBindings(bindings)
    this.#syncAccelerators()
  }

  #syncAccelerators(): void {
    this.#accelerators.sync(this.#running && this.#captures === 0 ? this.#bindings : [])
  }

  #codeOf({ keycode }: HookKeyEvent): number | null {
    const vk = uiohookCodeToVk(keycode)
    return vk === null ? null : (this.#layout.get(vk) ?? vk)
  }

  #onKeyDown(event: HookKeyEvent): void {
    const vk = this.#codeOf(event)
    // Every platform's presses pass the detector, but only Windows makes up a Left Ctrl.
    const isAltGr = this.#altGr.keyDown(vk, event.time) && process.platform === 'win32'
    if (this.#captures > 0) {
      if (vk !== null) this.#spentKeys.add(vk)
      return
    }
    if (vk !== null && this.#spentKeys.has(vk)) return
    this.#machine.noteKeyDown(vk)
    if (vk === null || (this.#altGr.isHeld && vk !== VK.AltRight && writesWithAltGr(vk, event))) return
    this.#machine.keyDown(keyOf('keyboard', vk, isAltGr ? { ...event, ctrlKey: false } : event), {
      isForTyping: isAltGr || (vk === VK.AltRight && !event.ctrlKey && isRightAltForTyping(event)),
      struckAt: struckAt(event),
    })
  }

  #onKeyUp(event: HookKeyEvent): void {
    const vk = this.#codeOf(event)
    this.#altGr.keyUp(vk)
    if (vk !== null) this.#spentKeys.delete(vk)
    this.#machine.keyUp(vk === null ? null : keyOf('keyboard', vk, event), vk)
  }

  /** Nothing tells of their releases from now on. */
  #releaseHeldKeys(): void {
    this.#machine.releaseAll()
    this.#altGr.reset()
    this.#spentKeys.clear()
    forgetHeldModifiers()
  }

  #publish(event: KeyBindingTriggerEvent): void {
    if (event.type === 'pressed') {
      this.#accelerators.notePressed(event.actionId)
      keepMenuClosed(event.binding)
    }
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

function readBindings(): ChordBinding[] {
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

/** Whether it also writes characters or changes the typing mode. On Windows AltGr shows itself by its Ctrl. */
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

const MENU_KEYS: readonly number[] = [VK.AltLeft, VK.AltRight, VK.MetaLeft, VK.MetaRight]

/**
 * An Alt or Win key that is pressed and released alone opens a menu, which then takes the dictated
 * text. With another key in between it doesn't.
 */
function keepMenuClosed({ device, code }: KeyBinding): void {
  if (device !== 'keyboard' || !MENU_KEYS.includes(code)) return
  try {
    if (process.platform === 'win32') keepMenuClosedOnWindows(code)
    else if (process.platform === 'linux') pressIdleKeyOnX11()
  } catch (thrown) {
    log.warn(`The menu key may open a menu: ${causeOf(thrown)}`)
  }
}

const MENU_OPENS_MS = 100

function keepMenuClosedOnWindows(code: number): void {
  sendWin32IdleKey()
  // A short press may be over before this program hears of it, and then the menu opens all the same.
  const vks = code === VK.AltRight ? virtualKeysOf(HANGUL_KEY) : [code]
  if (isAnyKeyDown(vks) === false) setTimeout(closeForegroundMenu, MENU_OPENS_MS)
}

/** In milliseconds; macOS counts in units that depend on the machine. */
function struckAt({ time }: { time: number }): number | undefined {
  return process.platform === 'darwin' ? undefined : time
}

function keyOf(device: BindingDevice, code: number, event: ModifierFlags): string {
  return bindingKey({
    device,
    code,
    ctrl: event.ctrlKey,
    alt: event.altKey,
    shift: event.shiftKey,
    meta: event.metaKey,
  })
}

let service: KeyBindingService | undefined

export function getKeyBindingService(): KeyBindingService {
  service ??= new KeyBindingService()
  return service
}
