import type {
  DictionaryEntry,
  DictionaryFormat,
  DictionaryImportOutcome,
  DictionaryImportRequest,
  DictionaryListPage,
  DictionaryPageRequest,
  DictionarySearchRequest,
  DictionaryUpdate,
  NewDictionaryEntry,
} from '../../dictionary/types.ts'
import { request } from '../channel.ts'

export const dictionaryChannels = {
  DICTIONARY: {
    'dictionary:getAll': request<DictionaryPageRequest, DictionaryListPage>(),
    'dictionary:add': request<NewDictionaryEntry, DictionaryEntry>(),
    'dictionary:update': request<DictionaryUpdate, DictionaryEntry>(),
    'dictionary:delete': request<{ id: string }>(),
    'dictionary:import': request<DictionaryImportRequest, DictionaryImportOutcome>(),
    'dictionary:export': request<{ format: DictionaryFormat }, string>(),
    'dictionary:search': request<DictionarySearchRequest, DictionaryListPage>(),
  },
} as const
