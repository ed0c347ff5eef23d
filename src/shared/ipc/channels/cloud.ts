import type { CloudSyncState, CloudUser, SyncFailure, SyncRunSummary } from '../../cloud/cloud-account.ts'
import { request, toAllWindows, withoutPage } from '../channel.ts'

export const cloudChannels = {
  CLOUD_SYNC: {
    'cloudSync:getState': request<void, CloudSyncState>(),
    'cloudSync:signIn': request<{ provider: string }, { started: boolean }>(),
    'cloudSync:handleCallback': withoutPage(request<{ code: string }, CloudSyncState>()),
    'cloudSync:signOut': request<void, CloudSyncState>(),
    'cloudSync:pushAll': request<void, SyncRunSummary>(),
    'cloudSync:pullAll': request<void, SyncRunSummary>(),
    'cloudSync:authChanged': toAllWindows<{ user: CloudUser | null }>(),
    'cloudSync:syncProgress': withoutPage(toAllWindows<{ current: number; total: number; table: string }>()),
    'cloudSync:syncComplete': toAllWindows<SyncRunSummary>(),
    'cloudSync:syncError': toAllWindows<SyncFailure>(),
  },
} as const
