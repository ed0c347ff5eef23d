import { localDayKey } from '../../shared/time/day-key.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'

const LOOK_EVERY_MS = 60_000

/** A window that stays open overnight, or on a journey, would go on calling yesterday today. */
export function announceNewDays(): void {
  let day = today()
  setInterval(() => {
    const now = today()
    if (now !== day) safeSendToRenderer('app:dataChanged', { type: 'new-day' })
    day = now
  }, LOOK_EVERY_MS).unref()
}

/** With its time zone, which decides when it began. */
function today(): string {
  // Pages follow the computer's time zone; this process reads it anew only when the variable is touched.
  if (!process.env.TZ) delete process.env.TZ
  const now = new Date()
  return `${localDayKey(now)} ${now.getTimezoneOffset()}`
}
