import type { ConfigValue } from '../../shared/settings/config.ts'
import { broadcastToAllWindows } from '../ipc/broadcast.ts'
import { configGet, configSet } from './config-service.ts'

/** The windows hear of a write once, however often its effects write the same key again. */
export function setAndTell<Key extends string>(key: Key, value: ConfigValue<Key>): void {
  const previousValue = configGet(key)
  configSet(key, value)
  broadcastToAllWindows('config:changed', { key, value, previousValue })
}
