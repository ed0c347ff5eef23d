import { isRecord } from '../../shared/is-record.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { type LocalSettings, SYNCED_CONFIG_KEYS } from './settings-policy.ts'

type SettingKey = keyof LocalSettings
/** Null for one that was chosen here since. */
export type AgreedSettings = { [Key in SettingKey]?: string | null }

const AGREED = 'settings:agreed'

/**
 * The settings as they were here when this device and the server last said the same. Only what differs from them
 * was chosen here: the rest may have been chosen elsewhere since.
 */
function agreedSettings(): AgreedSettings | null {
  const stored = parseJsonOrNull(getSyncState(AGREED))
  return isRecord(stored) ? stored : null
}

export function agreeOn(settings: AgreedSettings): void {
  const text = JSON.stringify({ ...agreedSettings(), ...settings })
  if (text !== getSyncState(AGREED)) setSyncState(AGREED, text)
}

export function isAgreedOn(): boolean {
  return agreedSettings() !== null
}

/** A setting that the server was never asked about counts as chosen only where nothing was agreed on yet. */
export function keysChosenHere(local: LocalSettings): SettingKey[] {
  const agreed = agreedSettings()
  return SYNCED_CONFIG_KEYS.filter((key) => !agreed || (key in agreed && agreed[key] !== local[key]))
}
