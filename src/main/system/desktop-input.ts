import { createRequire } from 'node:module'
import { causeOf } from '../../shared/errors.ts'
import type { ModifierFlags } from './modifier-flags.ts'
import { bindKeyState, bindLastInputTick } from './win32/input-state.ts'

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

export interface HookEvents {
  keydown: HookKeyEvent
  keyup: HookKeyEvent
  mousedown: HookMouseEvent
  mouseup: HookMouseEvent
  mousemove: HookMouseEvent
  wheel: HookWheelEvent
}
export type HookEventName = keyof HookEvents
export type TellOfInput = <Name extends HookEventName>(name: Name, event: HookEvents[Name]) => void

interface HookLibrary {
  on<Name extends HookEventName>(name: Name, listener: (event: HookEvents[Name]) => void): unknown
  start(): void
  stop(): void
}

const EVENTS = ['keydown', 'keyup', 'mousedown', 'mouseup', 'mousemove', 'wheel'] as const
const DEAFNESS_LOOK_MS = 1000
/** What the hook has heard may still be on its way here. */
const DEAF_LOOKS = 2
/** Of the virtual keys; those before are the mouse's buttons. */
const [FIRST_KEY, LAST_KEY] = [0x08, 0xfe]
/** No key has this code. */
const UNHEARD = -1

/** Tells of every key and button of the desktop, in order, for as long as this process lives. */
export function listenToDesktop(tell: TellOfInput): void {
  const { uIOhook } = createRequire(import.meta.url)('uiohook-napi') as { uIOhook: HookLibrary }
  for (const name of EVENTS) uIOhook.on(name, (event) => tell(name, event))
  uIOhook.start()
  if (process.platform !== 'win32') return
  try {
    renewWhenDeaf(uIOhook)
  } catch (thrown) {
    // It hears all the same, until Windows takes it away.
    console.error(`The hook can't be renewed: ${causeOf(thrown)}`)
  }
}

/**
 * Windows takes a hook away that has answered late, as on a busy machine or after sleep, and tells nobody. Then there is
 * input that it hasn't heard; so there is in a program with higher rights, where a new one does no harm. The keyboard's
 * may go alone, and the mouse goes on telling of itself: then a key is down that wasn't heard.
 */
function renewWhenDeaf(uIOhook: HookLibrary): void {
  const lastInputTick = bindLastInputTick()
  const isAnyKeyDown = bindAnyKeyDown()
  const heldKeys = new Set<number>()
  let hasHeard = false
  for (const name of EVENTS) uIOhook.on(name, () => (hasHeard = true))
  uIOhook.on('keydown', ({ keycode }) => heldKeys.add(keycode))
  uIOhook.on('keyup', ({ keycode }) => heldKeys.delete(keycode))
  let lastInput = lastInputTick()
  let deafLooks = 0
  setInterval(() => {
    const input = lastInputTick()
    const isKeyDown = isAnyKeyDown()
    // Some releases are never told, as that of a key that locks the screen.
    if (!isKeyDown) heldKeys.clear()
    const isKeyMissed = isKeyDown && heldKeys.size === 0
    const isInputMissed = !hasHeard && (deafLooks > 0 || input !== lastInput)
    deafLooks = isKeyMissed || isInputMissed ? deafLooks + 1 : 0
    lastInput = input
    hasHeard = false
    if (deafLooks < DEAF_LOOKS) return
    deafLooks = 0
    // Once for each key that is held: some Korean keyboards never tell that their own ones are let go.
    heldKeys.add(UNHEARD)
    uIOhook.stop()
    uIOhook.start()
  }, DEAFNESS_LOOK_MS)
}

function bindAnyKeyDown(): () => boolean {
  const stateOf = bindKeyState()
  return () => {
    for (let vk = FIRST_KEY; vk <= LAST_KEY; vk += 1) if (stateOf(vk) < 0) return true
    return false
  }
}
