/** The kinds of rows that an account keeps equal on all its devices, parents before their children. */
export const SYNC_ENTITIES = [
  'history',
  'dictionary',
  'meetings',
  'meeting_memos',
  'meeting_documents',
  'custom_instructions',
  'builtin_instructions',
  'user_settings',
  'user_templates',
  'knowledge_documents',
  'memo_tags',
  'history_audio',
  'meeting_audio',
] as const
export type SyncEntity = (typeof SYNC_ENTITIES)[number]

export interface CloudUser {
  id: string
  email?: string
}

export interface CloudSyncState {
  /** Whether there is a backend to sign in to. */
  configured: boolean
  authenticated: boolean
  userEmail: string | null
  lastSyncAt: number | null
  syncing: boolean
  pendingChanges: number
  failedChanges: number
}

export interface SyncRunSummary {
  pushed: number
  errors: string[]
}

const PARENTS: Partial<Record<SyncEntity, SyncEntity>> = {
  meeting_memos: 'meetings',
  meeting_documents: 'meetings',
  memo_tags: 'history',
  history_audio: 'history',
  meeting_audio: 'meetings',
}

export function parentOf(entity: SyncEntity): SyncEntity | null {
  return PARENTS[entity] ?? null
}

export function isSyncEntity(value: unknown): value is SyncEntity {
  return SYNC_ENTITIES.includes(value as SyncEntity)
}
