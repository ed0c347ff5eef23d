import { setTimeout as pause } from 'node:timers/promises'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'

const QUIET_MS = 3000

/** Answers a wait for a moment in which nobody types or dictates, so that no key meets a window that just opened. */
export function watchHands(): () => Promise<void> {
  let lastKeyAt = Number.NEGATIVE_INFINITY
  for (const event of ['keydown', 'keyup'] as const) {
    onGlobalInput(event, () => {
      lastKeyAt = performance.now()
    })
  }
  return async () => {
    while (performance.now() - lastKeyAt < QUIET_MS || getZaredModeService().isActive) {
      await pause(250, undefined, { ref: false })
    }
  }
}
