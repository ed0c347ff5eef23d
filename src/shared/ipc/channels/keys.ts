import { broadcast, request } from '../channel.ts'

export const keysChannels = {
  KEYBINDING: {
    'keybinding:getMap': request<unknown, unknown>(),
    'keybinding:setBindings': request<unknown, unknown>(),
    'keybinding:resetAction': request<unknown, unknown>(),
    'keybinding:resetAll': request<unknown, unknown>(),
    'keybinding:validate': request<unknown, unknown>(),
    'keybinding:isEnabled': request<unknown, unknown>(),
    'keybinding:setEnabled': request<unknown, unknown>(),
    'keybinding:triggered': broadcast<unknown>('all'),
    'keybinding:changed': broadcast<unknown>('all'),
  },
} as const
