import { setTimeout as pause } from 'node:timers/promises'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { onGlobalInput } from '../system/global-input-hook.ts'

/** Whoever writes a letter also thinks for some seconds. */
const QUIET_MS = 10_000

/**
 * Answers a wait for a moment in which nobody types, dictates or is in a meeting, so that no key meets a window that
 * just opened: a blank in a note would press its button, and end the recording with the program.
 */
export function watchHands(): () => Promise<void> {
  let lastKeyAt = Number.NEGATIVE_INFINITY
  for (const event of ['keydown', 'keyup'] as const) {
    onGlobalInput(event, () => {
      lastKeyAt = performance.now()
    })
  }
  const isTalking = () => getZaredModeService().isActive || getMeetingModeService().isMeetingModeActive()
  return async () => {
    while (performance.now() - lastKeyAt < QUIET_MS || isTalking()) {
      await pause(250, undefined, { ref: false })
    }
  }
}
