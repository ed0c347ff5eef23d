import { broadcast, request } from '../channel.ts'

export const updatesChannels = {
  APP_UPDATE: {
    'appUpdate:getStatus': request<unknown, unknown>(),
    'appUpdate:check': request<unknown, unknown>(),
    'appUpdate:download': request<unknown, unknown>(),
    'appUpdate:install': request<unknown, unknown>(),
    'appUpdate:statusChanged': broadcast<unknown>('main'),
  },
} as const
