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
