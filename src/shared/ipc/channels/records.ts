import type {
  HistoryAudioSource,
  HistoryEntry,
  HistoryListPage,
  HistoryQueryParams,
  HistorySearchParams,
  HistoryStatsSummary,
  HistoryUpdate,
  MemoExportRequest,
  MemoTag,
  MemoTagCount,
  MemoTagSearchParams,
  UnifiedSearchParams,
  UnifiedSearchReply,
} from '../../records/types.ts'
import { request } from '../channel.ts'

export const recordsChannels = {
  HISTORY: {
    'history:getAll': request<HistoryQueryParams | undefined, HistoryListPage>(),
    'history:getById': request<{ id: string }, HistoryEntry | undefined>(),
    'history:delete': request<{ id: string }>(),
    'history:deleteAll': request(),
    'history:setFavorite': request<{ id: string; isFavorite: boolean }, HistoryEntry>(),
    'history:getAudio': request<{ id: string }, HistoryAudioSource | undefined>(),
    'history:search': request<HistorySearchParams, HistoryListPage>(),
    'history:update': request<HistoryUpdate, HistoryEntry>(),
  },
  UNIFIED_SEARCH: {
    'unifiedSearch:query': request<UnifiedSearchParams, UnifiedSearchReply>(),
  },
  STATS: {
    'stats:getSummary': request<void, HistoryStatsSummary>(),
  },
  MEMO: {
    'memo:getTags': request<{ historyId: string }, MemoTag[]>(),
    'memo:addTag': request<{ historyId: string; tag: string }, MemoTag>(),
    'memo:removeTag': request<{ historyId: string; tag: string }>(),
    'memo:getAllTags': request<void, MemoTagCount[]>(),
    'memo:searchByTag': request<MemoTagSearchParams, HistoryListPage>(),
    'memo:export': request<MemoExportRequest, string>(),
  },
} as const
