import { request } from '../channel.ts'

export const recordsChannels = {
  HISTORY: {
    'history:getAll': request<unknown, unknown>(),
    'history:getById': request<unknown, unknown>(),
    'history:delete': request<unknown, unknown>(),
    'history:deleteAll': request<unknown, unknown>(),
    'history:setFavorite': request<unknown, unknown>(),
    'history:getAudio': request<unknown, unknown>(),
    'history:search': request<unknown, unknown>(),
    'history:update': request<unknown, unknown>(),
  },
  UNIFIED_SEARCH: {
    'unifiedSearch:query': request<unknown, unknown>(),
  },
  STATS: {
    'stats:getSummary': request<unknown, unknown>(),
  },
  MEMO: {
    'memo:getTags': request<unknown, unknown>(),
    'memo:addTag': request<unknown, unknown>(),
    'memo:removeTag': request<unknown, unknown>(),
    'memo:getAllTags': request<unknown, unknown>(),
    'memo:searchByTag': request<unknown, unknown>(),
    'memo:export': request<unknown, unknown>(),
  },
} as const
