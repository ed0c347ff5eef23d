import { broadcast, request } from '../channel.ts'

export const settingsChannels = {
  CONFIG: {
    'config:get': request<unknown, unknown>(),
    'config:set': request<unknown, unknown>(),
    'config:getAll': request<unknown, unknown>(),
    'config:reset': request<unknown, unknown>(),
    'config:getTheme': request<unknown, unknown>(),
    'config:setTheme': request<unknown, unknown>(),
    'config:getLanguage': request<unknown, unknown>(),
    'config:setLanguage': request<unknown, unknown>(),
    'config:changed': broadcast<unknown>('all'),
  },
} as const
