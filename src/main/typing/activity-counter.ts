import { randomUUID } from 'node:crypto'
import { sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { localDayKey } from '../../shared/time/day-key.ts'
import {
  ACTIVITY_COUNTERS,
  emptyActivityBucket,
  type InputActivityBucket,
  mergeActivityBucket,
} from '../../shared/typing/input-telemetry.ts'
import { getDatabase } from '../data/database.ts'
import { inputActivity } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'

interface PendingHour {
  date: string
  hour: number
  appName: string
  counts: InputActivityBucket
}

const log = getLogger('InputTelemetryService')

/** Counts input by hour and application, in memory until it is written. */
export class ActivityCounter {
  #pending = new Map<string, PendingHour>()
  #totals = emptyActivityBucket()

  /** Everything written in this run. */
  get totals(): InputActivityBucket {
    return { ...this.#totals }
  }

  add(appName: string | null, counts: Partial<InputActivityBucket>, now = new Date()): void {
    const hour: PendingHour = {
      date: localDayKey(now),
      hour: now.getHours(),
      appName: appName ?? '',
      counts: emptyActivityBucket(),
    }
    const key = `${hour.date}|${hour.hour}|${hour.appName}`
    const pending = this.#pending.get(key) ?? hour
    this.#pending.set(key, pending)
    mergeActivityBucket(pending.counts, counts)
  }

  /** Answers whether something was written. What can't be written waits for the next time. */
  flush(): boolean {
    if (this.#pending.size === 0) return false
    const hours = [...this.#pending.values()]
    try {
      getDatabase().transaction(() => hours.forEach(write))
    } catch (thrown) {
      log.warn(`입력 텔레메트리 저장 실패(다음 주기에 재시도): ${causeOf(thrown)}`)
      return false
    }
    this.#pending.clear()
    for (const { counts } of hours) mergeActivityBucket(this.#totals, counts)
    return true
  }

  drop(): void {
    this.#pending.clear()
  }

  reset(): void {
    this.drop()
    this.#totals = emptyActivityBucket()
  }
}

function write({ date, hour, appName, counts }: PendingHour): void {
  const sums = Object.fromEntries(
    ACTIVITY_COUNTERS.map((counter) => [counter, sql`${inputActivity[counter]} + ${counts[counter]}`]),
  )
  const updatedAt = Date.now()
  getDatabase()
    .insert(inputActivity)
    .values({ id: randomUUID(), date, hour, appName, ...counts, updatedAt })
    .onConflictDoUpdate({
      target: [inputActivity.date, inputActivity.hour, inputActivity.appName],
      set: { ...sums, updatedAt },
    })
    .run()
}
