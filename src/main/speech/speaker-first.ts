import { setTimeout as pause } from 'node:timers/promises'
import { steadyNow } from '../system/steady-clock.ts'

const LOOK_MS = 100
/** Hands-free, somebody may go on for an hour. */
const LONGEST_WAIT_MS = 60_000

let isDictating = () => false

/** Start-up knows who does. */
export function connectDictation(look: () => boolean): void {
  isDictating = look
}

/** Before each piece of a recording: whoever speaks now must not wait until the recogniser is done with it. */
export async function letSpeakerGoFirst(): Promise<void> {
  const end = steadyNow() + LONGEST_WAIT_MS
  while (isDictating() && steadyNow() < end) await pause(LOOK_MS)
}
