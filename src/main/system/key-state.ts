import { setTimeout as pause } from 'node:timers/promises'
import { onGlobalInput, tryAcquireGlobalInputHook } from './global-input-hook.ts'
import { MODIFIER_KEYCODES } from './modifier-flags.ts'
import { steadyNow } from './steady-clock.ts'
import { isAnyKeyDown } from './win32/key-state.ts'
import { isModifierDownOnX11 } from './x11/keys.ts'

/** Shift, Ctrl and Alt of either side, left and right Win. */
const MODIFIER_VKS = [16, 17, 18, 91, 92]
/** Enter and Space end the suggestion shortcuts; held on, they would repeat into the application. */
const CHORD_KEY_VKS = [13, 32]
export const PASTE_RELEASE_WAIT_MS = 5000
/** For a dictated text: its speaker may hold the key of the next dictation already. */
export const LONGEST_HOLD_MS = 300_000
const DEFAULT_WAIT_MS = 1500
const POLL_STEP_MS = 15

/** Whether keys are down now; null when the system doesn't say. */
type KeyStateReader = () => boolean | null

const trackedModifiers = new Set<number>()
/** Keys pressed together with modifiers. On an X display a reserved shortcut keeps the keyboard until its key is up. */
const trackedChordKeys = new Set<number>()
let trackingAttached = false

export function isAnyModifierPhysicallyDown(): boolean | null {
  return process.platform === 'linux' ? isModifierDownOnX11() : isAnyKeyDown(MODIFIER_VKS)
}

function isAnyChordKeyPhysicallyDown(): boolean | null {
  return isAnyKeyDown([...MODIFIER_VKS, ...CHORD_KEY_VKS]) ?? (trackedChordKeys.size > 0 || null)
}

/** Follows the modifiers for as long as the process lives; a press before this call isn't seen. */
export function trackModifierKeys(): void {
  if (trackingAttached) return
  trackingAttached = true
  tryAcquireGlobalInputHook()
  onGlobalInput('keydown', ({ keycode }) => {
    if (MODIFIER_KEYCODES.has(keycode)) trackedModifiers.add(keycode)
    else if (trackedModifiers.size > 0) trackedChordKeys.add(keycode)
  })
  onGlobalInput('keyup', ({ keycode }) => {
    trackedModifiers.delete(keycode)
    trackedChordKeys.delete(keycode)
  })
}

/** Their releases may have been lost. */
function forgetHeldModifiers(): void {
  trackedModifiers.clear()
  trackedChordKeys.clear()
}

/**
 * Waits until the user has let the modifiers go, so that they don't mix with keys that the program
 * sends. It never sends releases of its own: with Enter still down, that would leave a plain Enter.
 */
export async function waitForModifiersReleased(
  limitMs = DEFAULT_WAIT_MS,
  readPhysicalState: KeyStateReader = isAnyModifierPhysicallyDown,
): Promise<boolean> {
  const deadline = steadyNow() + limitMs
  while (isHeld(readPhysicalState)) {
    if (steadyNow() >= deadline) {
      forgetHeldModifiers()
      return false
    }
    await pause(POLL_STEP_MS)
  }
  return true
}

export async function prepareModifiersForPaste(
  options: { readPhysicalState?: KeyStateReader; timeoutMs?: number } = {},
): Promise<'released' | 'still-held'> {
  const { readPhysicalState = isAnyChordKeyPhysicallyDown, timeoutMs = PASTE_RELEASE_WAIT_MS } = options
  return (await waitForModifiersReleased(timeoutMs, readPhysicalState)) ? 'released' : 'still-held'
}

function isHeld(readPhysicalState: KeyStateReader): boolean {
  const physical = readPhysicalState()
  if (physical === null) return trackedModifiers.size > 0
  // The system knows of releases that the hook missed.
  if (!physical) trackedModifiers.clear()
  return physical
}
