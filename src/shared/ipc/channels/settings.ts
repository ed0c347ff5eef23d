import type { ConfigChangedEvent } from '../../settings/config.ts'
import { request, toAllWindows, withoutPage } from '../channel.ts'

export const settingsChannels = {
  CONFIG: {
    'config:get': request<{ key: string }, unknown>(),
    'config:set': request<{ key: string; value: unknown }>(),
    'config:getAll': request<void, Record<string, unknown>>(),
    'config:reset': withoutPage(request<{ key?: string } | undefined>()),
    'config:getTheme': withoutPage(request<void, string>()),
    'config:setTheme': withoutPage(request<{ theme: string }>()),
    'config:getLanguage': withoutPage(request<void, string>()),
    'config:setLanguage': withoutPage(request<{ language: string }>()),
    'config:changed': toAllWindows<ConfigChangedEvent>(),
  },
} as const
