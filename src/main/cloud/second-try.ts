import { setTimeout as pause } from 'node:timers/promises'
import type { SyncRemote } from './remote-port.ts'
import { toSyncRemoteError } from './sync-errors.ts'

/** A new connection works at once where only the old one was cut. */
const PAUSE_MS = 300

/**
 * What may reach the server twice without harm. New rows would be refused the second time, and a recording is too
 * long to begin again at once.
 */
const REPEATABLE: readonly (keyof SyncRemote)[] = [
  'fetchPage',
  'selectWhere',
  'selectChildren',
  'upsert',
  'insertMissing',
  'updateMatching',
  'deleteChildren',
  'deleteChildrenFrom',
  'deleteByIds',
  'removeObjects',
  'rpc',
]

/** Asks once more where the line was cut, so that years of records get through a bad one. */
export function withSecondTry(remote: SyncRemote): SyncRemote {
  const patient = { ...remote }
  for (const name of REPEATABLE) {
    const request = remote[name] as (...values: unknown[]) => Promise<unknown>
    const again = async (...values: unknown[]) => {
      try {
        return await request(...values)
      } catch (thrown) {
        if (toSyncRemoteError(thrown).code !== 'network') throw thrown
        await pause(PAUSE_MS)
        return request(...values)
      }
    }
    Object.assign(patient, { [name]: again })
  }
  return patient
}
