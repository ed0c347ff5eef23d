import { createRequire } from 'node:module'
import { powerMonitor, systemPreferences } from 'electron'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLastNativeInputTick } from './foreground-window.ts'
import { loadForeignFunctions } from './foreign-functions.ts'
import { virtualKeysOf } from './key-codes.ts'
import { Listeners } from './listeners.ts'
import { getLogger } from './logger.ts'
import { LostReleases } from './lost-releases.ts'
import { MacButtons } from './mac-buttons.ts'
import { ModifierDoubt, type ModifierFlags } from './modifier-flags.ts'
import { isAnyKeyDown } from './win32-key-state.ts'

/** Key codes are the hook library's own; `uiohookCodeToVk` translates them. */
export interface HookKeyEvent extends ModifierFlags {
  keycode: number
  /** Milliseconds on the system's event clock, not since the epoch. */
  time: number
}

interface HookMouseEvent extends Omit<HookKeyEvent, 'keycode'> {
  button: unknown
  /** Physical screen pixels. */
  x: number
  y: number
}

interface HookWheelEvent extends HookMouseEvent {
  rotation: number
}

interface HookEvents {
  keydown: HookKeyEvent
  keyup: HookKeyEvent
  mousedown: HookMouseEvent
  mouseup: HookMouseEvent
  /** As many as a thousand a second: listen only while they are needed. */
  mousemove: HookMouseEvent
  wheel: HookWheelEvent
}
type HookEventName = keyof HookEvents

interface HookLibrary {
  on<Name extends HookEventName>(name: Name, listener: (event: HookEvents[Name]) => void): unknown
  start(): void
  stop(): void
}

/** The main buttons may have been exchanged. */
const MAIN_BUTTON_VKS = [1, 2]
const BUTTON_VKS: ReadonlyMap<unknown, readonly number[]> = new Map([
  [1, MAIN_BUTTON_VKS],
  [2, MAIN_BUTTON_VKS],
  [3, [4]],
  [4, [5]],
  [5, [6]],
])

const DEAFNESS_LOOK_MS = 1000
/** What the hook has heard may still be on its way here. */
const DEAF_LOOKS = 2
const ACCESS_CHECK_MS = 1000

const log = getLogger('GlobalInputHook')
const require = createRequire(import.meta.url)

const listeners: { [Name in HookEventName]: Listeners<HookEvents[Name]> } = {
  keydown: listenersOf('keydown'),
  keyup: listenersOf('keyup'),
  mousedown: listenersOf('mousedown'),
  mouseup: listenersOf('mouseup'),
  mousemove: listenersOf('mousemove'),
  wheel: listenersOf('wheel'),
}
let library: HookLibrary | undefined
let references = 0
let running = false
let hasAskedForAccess = false
let lastKeyHeardAt: number | undefined
let hasHeard = false

/**
 * Hears every key and button of the desktop, in order, while someone holds a reference to the hook.
 * The focused application gets them as well: a listener can neither stop nor change an event.
 */
export function onGlobalInput<Name extends HookEventName>(
  name: Name,
  listener: (event: HookEvents[Name]) => void,
): () => void {
  return listeners[name].add(listener)
}

/** By `performance.now()`. On a busy machine the hook tells of keys that went down or up long after they did. */
export function keysHeardUntil(): number {
  return (running && lastKeyHeardAt) || performance.now()
}

/**
 * The process has one hook, which runs from its first consumer to its last. Throws when it can't be
 * started; the caller then holds no reference.
 */
export function acquireGlobalInputHook(): () => void {
  if (!running) {
    startHook()
    running = true
    log.info('uiohook started (global input hook active)')
  }
  references += 1
  let released = false
  return () => {
    if (released) return
    released = true
    references -= 1
    if (references === 0 && running) stopHook()
  }
}

/** On a Mac the access is given in the system's settings, after the first start has failed for want of it. */
export function onceHookIsAllowed(listener: () => void): () => void {
  if (process.platform !== 'darwin' || systemPreferences.isTrustedAccessibilityClient(false)) return () => {}
  const timer = setInterval(() => {
    if (!systemPreferences.isTrustedAccessibilityClient(false)) return
    clearInterval(timer)
    listener()
  }, ACCESS_CHECK_MS).unref()
  return () => clearInterval(timer)
}

/** For features that work without it: their listeners hear events as soon as another consumer starts the hook. */
export function tryAcquireGlobalInputHook(): () => void {
  try {
    return acquireGlobalInputHook()
  } catch (thrown) {
    log.warn(`Going on without the global input hook: ${causeOf(thrown)}`)
    return () => {}
  }
}

function startHook(): void {
  assertHookCanStart()
  library ??= loadLibrary()
  library.start()
}

function stopHook(): void {
  running = false
  try {
    library?.stop()
    log.info('uiohook stopped (no consumer left)')
  } catch (thrown) {
    log.error(`Failed to stop uiohook: ${causeOf(thrown)}`)
  }
}

function loadLibrary(): HookLibrary {
  const { uIOhook } = require('uiohook-napi') as { uIOhook: HookLibrary }
  const modifiers = new ModifierDoubt()
  const buttons = process.platform === 'darwin' ? new MacButtons() : undefined
  powerMonitor.on('lock-screen', () => modifiers.doubtAll())
  powerMonitor.on('suspend', () => modifiers.doubtAll())
  for (const name of Object.keys(listeners) as HookEventName[]) {
    uIOhook.on(name, (event) => {
      hasHeard = true
      if (name === 'keydown' || name === 'keyup') lastKeyHeardAt = performance.now()
      const pressed = name === 'keydown' ? (event as HookKeyEvent).keycode : undefined
      const heard = buttons?.correct(name, event) ?? { name, event }
      listeners[heard.name].tell(modifiers.correct(heard.event, pressed) as never)
    })
  }
  if (process.platform === 'win32') {
    findLostReleases(modifiers)
    renewWhenDeaf(uIOhook)
  }
  // Its thread reads the next key with what an ending process has already freed, and crashes.
  process.once('exit', () => running && stopHook())
  return uIOhook
}

/**
 * Windows takes a hook away that has answered late, as on a busy machine or after sleep, and tells nobody. Then
 * there is input that it hasn't heard; so there is in a program with higher rights, where a new one does no harm.
 */
function renewWhenDeaf(hook: HookLibrary): void {
  let lastInput = getLastNativeInputTick()
  let deafLooks = 0
  setInterval(() => {
    const input = getLastNativeInputTick()
    if (hasHeard || !running) deafLooks = 0
    else if (deafLooks > 0 || input !== lastInput) deafLooks += 1
    lastInput = input
    hasHeard = false
    if (deafLooks < DEAF_LOOKS) return
    deafLooks = 0
    hook.stop()
    hook.start()
    log.debug('The hook heard nothing of the last input, and was renewed')
  }, DEAFNESS_LOOK_MS).unref()
}

/** Tells of them as if the hook had. */
function findLostReleases(modifiers: ModifierDoubt): void {
  const releases = new LostReleases()
  const noFlags = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false }
  listeners.keydown.add((event) => {
    const { keycode } = event
    const vks = virtualKeysOf(keycode)
    if (vks.length === 0) return
    releases.press(
      `key ${keycode}`,
      () => isAnyKeyDown(vks),
      () => {
        modifiers.doubt(keycode)
        listeners.keyup.tell({ ...event, ...noFlags })
      },
    )
  })
  listeners.keyup.add(({ keycode }) => releases.release(`key ${keycode}`))
  listeners.mousedown.add((event) => {
    const vks = BUTTON_VKS.get(event.button)
    if (!vks) return
    releases.press(
      `button ${event.button}`,
      () => isAnyKeyDown(vks),
      () => listeners.mouseup.tell({ ...event, ...noFlags }),
    )
  })
  listeners.mouseup.add(({ button }) => releases.release(`button ${button}`))
}

/** An error thrown into the library's native callback would end the process. */
function listenersOf<Name extends HookEventName>(name: Name): Listeners<HookEvents[Name]> {
  return new Listeners((thrown) => log.error(`A ${name} listener failed: ${causeOf(thrown)}`))
}

/**
 * The library doesn't survive its own failure to start: it aborts the whole process. So what it needs
 * is looked at first, and refused with an error that can be caught.
 */
function assertHookCanStart(): void {
  if (process.platform === 'darwin') {
    const mayAsk = !hasAskedForAccess
    hasAskedForAccess = true
    if (!systemPreferences.isTrustedAccessibilityClient(mayAsk)) {
      throw new VyraError(ErrorCode.HotkeyHookInitFailed, 'Accessibility access is not granted').because(
        'error.hotkeysAccess',
      )
    }
  }
  if (process.platform === 'linux') assertDisplayCanRecord()
}

function assertDisplayCanRecord(): void {
  const x11 = loadForeignFunctions().load('libX11.so.6')
  const display = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) throw new Error('No X display can be opened')
  const hasRecord = x11.func(
    'int XQueryExtension(void *display, const char *name, _Out_ int *opcode, _Out_ int *event, _Out_ int *error)',
  )(display, 'RECORD', [0], [0], [0])
  x11.func('int XCloseDisplay(void *display)')(display)
  if (!hasRecord) throw new Error('The X display has no RECORD extension')
}
