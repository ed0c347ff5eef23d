import { request } from '../channel.ts'

export const dictionaryChannels = {
  DICTIONARY: {
    'dictionary:getAll': request<unknown, unknown>(),
    'dictionary:add': request<unknown, unknown>(),
    'dictionary:update': request<unknown, unknown>(),
    'dictionary:delete': request<unknown, unknown>(),
    'dictionary:import': request<unknown, unknown>(),
    'dictionary:export': request<unknown, unknown>(),
    'dictionary:search': request<unknown, unknown>(),
  },
} as const
