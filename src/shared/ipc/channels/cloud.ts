import type { CloudSyncState, CloudUser, SyncRunSummary } from '../../cloud/cloud-account.ts'
import { broadcast, request } from '../channel.ts'

export const cloudChannels = {
  CLOUD_SYNC: {
    'cloudSync:getState': request<void, CloudSyncState>(),
    'cloudSync:signIn': request<{ provider: string }, { started: boolean }>(),
    'cloudSync:signOut': request<void, CloudSyncState>(),
    'cloudSync:pushAll': request<void, SyncRunSummary>(),
    'cloudSync:pullAll': request<void, SyncRunSummary>(),
    'cloudSync:authChanged': broadcast<{ user: CloudUser | null }, 'all'>('all'),
    'cloudSync:syncProgress': broadcast<{ current: number; total: number; table: string }, 'all'>('all'),
    'cloudSync:syncComplete': broadcast<SyncRunSummary, 'all'>('all'),
    'cloudSync:syncError': broadcast<{ error: string }, 'all'>('all'),
  },
} as const
