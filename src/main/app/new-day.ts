import { localDayKey } from '../../shared/time/day-key.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'

const LOOK_EVERY_MS = 60_000

/** A window that stays open overnight would go on calling yesterday today. */
export function announceNewDays(): void {
  let day = localDayKey(new Date())
  setInterval(() => {
    const today = localDayKey(new Date())
    if (today !== day) safeSendToRenderer('app:dataChanged', { type: 'new-day' })
    day = today
  }, LOOK_EVERY_MS).unref()
}
