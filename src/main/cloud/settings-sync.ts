import { getSyncState, setSyncState } from '../data/sync-state.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { ownInstructions } from './adapters/custom-instructions-adapter.ts'
import { pendingOp, pendingOps, whatWaits } from './outbox.ts'
import type { RemoteRow } from './remote-port.ts'
import {
  type LocalSettings,
  planActiveInstructionStep,
  remoteToLocalPatch,
  resolveActiveInstructionPush,
  SYNCED_CONFIG_KEYS,
  toRemoteSettings,
} from './settings-policy.ts'
import { assertCurrent, passAbort, SyncRemoteError, toSyncRemoteError } from './sync-errors.ts'
import type { SyncContext } from './sync-types.ts'

const log = getLogger('SettingsSync')

/** The account's settings are one row, and one entry of the outbox. */
export const SETTINGS_ROW_ID = 'self'
const SETTINGS_COLUMNS = 'user_id,locale,theme_mode,auto_polish_enabled,active_instruction_id,revision'
const ATTEMPTS = 3
/** The instruction that becomes the active one as soon as the server has it. */
const DEFERRED_INSTRUCTION = 'settings:deferredActiveInstruction'

let isApplying = false

/** Whether a change of a setting comes from another device, and so must not go back. */
export function isApplyingRemoteSettings(): boolean {
  return isApplying
}

export async function fetchRemoteSettings({ remote, userId }: SyncContext): Promise<RemoteRow | null> {
  const [row] = await remote.selectWhere('user_settings', userId, [], SETTINGS_COLUMNS)
  return row ?? null
}

export function areSettingsWaiting(): boolean {
  return pendingOp('user_settings', SETTINGS_ROW_ID) !== null
}

export async function pushSettings(context: SyncContext): Promise<SyncRemoteError | null> {
  try {
    const local = readLocalSettings()
    const chosen = SYNCED_CONFIG_KEYS.filter(whatWaits('user_settings', SETTINGS_ROW_ID))
    const remoteActive = await saveColumns(context, local, chosen)
    assertCurrent(context)
    if (chosen.includes('activeInstructionId')) {
      await pushActiveInstruction(context, local.activeInstructionId, remoteActive)
    }
    return null
  } catch (thrown) {
    passAbort(thrown)
    return toSyncRemoteError(thrown)
  }
}

/** Writes only over the revision that it read. Answers the active instruction as the server has it. */
async function saveColumns(
  context: SyncContext,
  local: LocalSettings,
  chosen: readonly (keyof LocalSettings)[],
): Promise<string | null> {
  const { remote, userId } = context
  const desired = toRemoteSettings(local, chosen)
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const row = await fetchRemoteSettings(context)
    if (!row) {
      try {
        await remote.insert('user_settings', [{ user_id: userId, ...toRemoteSettings(local) }])
        return null
      } catch (thrown) {
        // Another device made the row at the same moment.
        if (toSyncRemoteError(thrown).code !== '23505') throw thrown
        continue
      }
    }
    const active = typeof row.active_instruction_id === 'string' ? row.active_instruction_id : null
    if (Object.entries(desired).every(([column, value]) => row[column] === value)) return active
    const revision = typeof row.revision === 'number' ? row.revision : 1
    const patch = { ...desired, revision: revision + 1 }
    if ((await remote.updateMatching('user_settings', userId, { revision }, patch)) > 0) return active
  }
  throw new SyncRemoteError('user_settings changed repeatedly on another device', '40001', true)
}

async function pushActiveInstruction(context: SyncContext, local: string, remoteActive: string | null): Promise<void> {
  const wanted = resolveActiveInstructionPush(local, remoteActive, userInstructionIds())
  const step = planActiveInstructionStep(wanted, unsyncedInstructionIds())
  if (step.kind === 'defer') {
    rememberDeferred(step.instructionId)
    log.info('Active instruction push deferred: instruction is not on the server yet')
    return
  }
  if (step.kind === 'rpc') {
    try {
      await context.remote.rpc('set_active_custom_instruction', { instruction_id: step.instructionId })
    } catch (thrown) {
      const error = toSyncRemoteError(thrown)
      // The server doesn't have it, and won't at the next try either.
      if (error.code !== 'P0002') throw error
      log.warn(`Active instruction push skipped: ${error.message}`)
    }
  }
  assertCurrent(context)
  rememberDeferred('')
}

function userInstructionIds(): Set<string> {
  return new Set(ownInstructions().map(({ id }) => id))
}

function unsyncedInstructionIds(): Set<string> {
  const upserts = [...pendingOps('custom_instructions')].filter(([, op]) => op === 'upsert')
  return new Set(upserts.map(([id]) => id))
}

function rememberDeferred(instructionId: string): void {
  if ((getSyncState(DEFERRED_INSTRUCTION) ?? '') !== instructionId) setSyncState(DEFERRED_INSTRUCTION, instructionId)
}

export function settingsNeedResyncAfterInstructionPush(sentIds: readonly string[]): boolean {
  const deferred = getSyncState(DEFERRED_INSTRUCTION)
  return Boolean(deferred) && sentIds.includes(deferred ?? '')
}

/** Answers whether a setting changed. */
export function applyRemoteSettings(row: RemoteRow): boolean {
  const local = readLocalSettings()
  const patch = remoteToLocalPatch(row, local, userInstructionIds())
  // Chosen here, and the server is still to hear of it.
  if (settingsNeedResyncAfterInstructionPush([local.activeInstructionId])) delete patch.activeInstructionId
  return takeOver(patch)
}

function takeOver(patch: Partial<Record<keyof LocalSettings, string>>): boolean {
  const changes = Object.entries(patch)
  isApplying = true
  try {
    for (const [key, value] of changes) configSet(key, value)
  } finally {
    isApplying = false
  }
  return changes.length > 0
}

function readLocalSettings(): LocalSettings {
  return {
    language: configGet('language'),
    theme: configGet('theme'),
    defaultLLMAction: configGet('defaultLLMAction'),
    activeInstructionId: configGet('activeInstructionId'),
  }
}
