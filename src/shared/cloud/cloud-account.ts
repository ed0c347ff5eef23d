import type { Reason } from '../errors.ts'

interface SyncEntitySpec {
  entity: string
  /** Whether the server tells at once when another device changes it. */
  realtime: boolean
  parent?: string
}

/** The kinds of rows that an account keeps equal on all its devices, parents before their children. */
const SYNC_ENTITY_SPECS = [
  { entity: 'history', realtime: true },
  { entity: 'dictionary', realtime: true },
  { entity: 'meetings', realtime: true },
  { entity: 'meeting_memos', realtime: true, parent: 'meetings' },
  { entity: 'meeting_documents', realtime: true, parent: 'meetings' },
  { entity: 'custom_instructions', realtime: true },
  { entity: 'builtin_instructions', realtime: false },
  { entity: 'user_settings', realtime: true },
  { entity: 'user_templates', realtime: true },
  { entity: 'knowledge_documents', realtime: true },
  { entity: 'memo_tags', realtime: true, parent: 'history' },
  { entity: 'history_audio', realtime: false, parent: 'history' },
  { entity: 'meeting_audio', realtime: false, parent: 'meetings' },
] as const satisfies readonly SyncEntitySpec[]
export type SyncEntity = (typeof SYNC_ENTITY_SPECS)[number]['entity']

export const SYNC_ENTITIES: readonly SyncEntity[] = SYNC_ENTITY_SPECS.map(({ entity }) => entity)

export interface CloudUser {
  id: string
  email?: string
}

/** Why nobody is signed in though nobody has signed out. */
type AccountTrouble = 'expired' | 'disconnected' | 'database' | 'offline'

export interface CloudSyncState {
  /** Whether there is a backend to sign in to. */
  configured: boolean
  authenticated: boolean
  trouble: AccountTrouble | null
  userEmail: string | null
  lastSyncAt: number | null
  syncing: boolean
  pendingChanges: number
  failedChanges: number
}

/** Tells the user why something about the account doesn't work. */
export interface SyncFailure {
  /** For the log. */
  error: string
  reason: Reason
}

export interface SyncRunSummary {
  pushed: number
  errors: string[]
}

export function parentOf(entity: SyncEntity): SyncEntity | null {
  const spec = SYNC_ENTITY_SPECS.find((known) => known.entity === entity)
  return spec && 'parent' in spec ? spec.parent : null
}

export function isSyncEntity(value: unknown): value is SyncEntity {
  return SYNC_ENTITIES.some((entity) => entity === value)
}

/** The remote tables whose changes the server tells at once. */
export function realtimeTables(): (SyncEntity | 'sync_tombstones')[] {
  return [...SYNC_ENTITY_SPECS.filter(({ realtime }) => realtime).map(({ entity }) => entity), 'sync_tombstones']
}
