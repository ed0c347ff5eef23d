import { randomUUID } from 'node:crypto'
import { isUpdateChannel, type UpdateChannel } from '../../shared/updates/version-order.ts'
import { configGet, configGetAll, configSet } from '../settings/config-service.ts'

/** Written by older versions; it counts until the present key is set. */
const LEGACY_SKIPPED_VERSION_KEY = 'skipped_update_version'

export function resolveChannel(defaultChannel: UpdateChannel): UpdateChannel {
  const stored = configGet('updateChannel')
  return isUpdateChannel(stored) ? stored : defaultChannel
}

/** Places this copy in a staged rollout, and says nothing else about it. */
export function deviceId(): string {
  const stored = configGet('updateDeviceId')
  if (stored) return stored
  const id = randomUUID()
  configSet('updateDeviceId', id)
  return id
}

export function skippedVersion(): string | null {
  return configGet('skippedUpdateVersion') ?? legacySkippedVersion()
}

export function withdrawSkip(): void {
  // The empty text keeps the older key from counting again.
  configSet('skippedUpdateVersion', legacySkippedVersion() ? '' : null)
}

function legacySkippedVersion(): string | null {
  const value = configGetAll()[LEGACY_SKIPPED_VERSION_KEY]
  return typeof value === 'string' && value ? value : null
}
