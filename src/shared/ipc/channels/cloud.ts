import { broadcast, request } from '../channel.ts'

export const cloudChannels = {
  CLOUD_SYNC: {
    'cloudSync:getState': request<unknown, unknown>(),
    'cloudSync:signIn': request<unknown, unknown>(),
    'cloudSync:signOut': request<unknown, unknown>(),
    'cloudSync:pushAll': request<unknown, unknown>(),
    'cloudSync:pullAll': request<unknown, unknown>(),
    'cloudSync:authChanged': broadcast<unknown>('all'),
    'cloudSync:syncProgress': broadcast<unknown>('all'),
    'cloudSync:syncComplete': broadcast<unknown>('all'),
    'cloudSync:syncError': broadcast<unknown>('all'),
  },
} as const
