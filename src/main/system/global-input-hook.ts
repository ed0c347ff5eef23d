import { powerMonitor, systemPreferences } from 'electron'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type { HookEventName, HookEvents, HookKeyEvent } from './desktop-input.ts'
import { hearDesktop } from './desktop-input-client.ts'
import { loadForeignFunctions } from './foreign-functions.ts'
import { virtualKeysOf } from './key-codes.ts'
import { Listeners } from './listeners.ts'
import { getLogger } from './logger.ts'
import { LostReleases } from './lost-releases.ts'
import { MacButtons } from './mac-buttons.ts'
import { ModifierDoubt } from './modifier-flags.ts'
import { isAnyKeyDown } from './win32/key-state.ts'

/** The main buttons may have been exchanged. */
const MAIN_BUTTON_VKS = [1, 2]
const BUTTON_VKS: ReadonlyMap<unknown, readonly number[]> = new Map([
  [1, MAIN_BUTTON_VKS],
  [2, MAIN_BUTTON_VKS],
  [3, [4]],
  [4, [5]],
  [5, [6]],
])

const ACCESS_CHECK_MS = 1000
const RESTART_MS = 2000
/** Whoever tells of a key later than this has another clock. */
const LONGEST_DELAY_MS = 60_000

const log = getLogger('GlobalInputHook')

const listeners: { [Name in HookEventName]: Listeners<HookEvents[Name]> } = {
  keydown: listenersOf('keydown'),
  keyup: listenersOf('keyup'),
  mousedown: listenersOf('mousedown'),
  mouseup: listenersOf('mouseup'),
  mousemove: listenersOf('mousemove'),
  wheel: listenersOf('wheel'),
}
const modifiers = new ModifierDoubt()
const releases = new LostReleases()
let macButtons = new MacButtons()
let references = 0
let running = false
let stopHearing = () => {}
let isPrepared = false
let hasAskedForAccess = false
let lastKeyAt: number | undefined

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

/** By `performance.now()`: when the last key went down or up that the hook has told of, which may be long ago. */
export function keysHeardUntil(): number {
  return (running && lastKeyAt) || performance.now()
}

/** X displays on this machine stamp their events by the clock that `hrtime` reads. */
function momentOf({ time }: { time: number }): number {
  const age = (Number(process.hrtime.bigint() / 1_000_000n) - time) >>> 0
  return performance.now() - (age < LONGEST_DELAY_MS ? age : 0)
}

/**
 * The process has one hook, which runs from its first consumer to its last. Throws when it can't be
 * started; the caller then holds no reference.
 */
export function acquireGlobalInputHook(): () => void {
  if (!running) {
    startHook()
    running = true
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
  if (!isPrepared) prepare()
  stopHearing = hearDesktop(tellOfInput, () => {
    log.warn('The hook has ended by itself')
    letGo()
    startAgain()
  })
}

function startAgain(): void {
  const timer = setTimeout(() => {
    try {
      startHook()
    } catch {
      startAgain()
    }
  }, RESTART_MS).unref()
  stopHearing = () => clearTimeout(timer)
}

function stopHook(): void {
  running = false
  stopHearing()
  log.info('uiohook stopped (no consumer left)')
}

function prepare(): void {
  isPrepared = true
  powerMonitor.on('lock-screen', letGo)
  powerMonitor.on('suspend', letGo)
  findLostReleases()
  // A Mac slows the timers of a program that shows no window. It is told for the next start.
  if (process.platform === 'darwin') systemPreferences.setUserDefault('NSAppSleepDisabled', 'boolean', true)
  process.once('exit', () => running && stopHook())
}

/** Nobody tells of the releases of what is held now. */
function letGo(): void {
  modifiers.doubtAll()
  macButtons = new MacButtons()
  releases.releaseAll()
}

/** What the hook says, put right. */
export function tellOfInput<Name extends HookEventName>(name: Name, event: HookEvents[Name]): void {
  if (name === 'keydown' || name === 'keyup') lastKeyAt = momentOf(event)
  const pressed = name === 'keydown' ? (event as HookKeyEvent).keycode : undefined
  const heard = process.platform === 'darwin' ? macButtons.correct(name, event) : { name, event }
  listeners[heard.name].tell(modifiers.correct(heard.event, pressed) as never)
}

/** Tells of them as if the hook had. */
function findLostReleases(): void {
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

/** The hook itself couldn't say why it doesn't start. */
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
