export const DICTIONARY_CATEGORIES = ['user', 'auto', 'technical'] as const
export type DictionaryCategory = (typeof DICTIONARY_CATEGORIES)[number]

export type DictionaryFormat = 'csv' | 'json'

/** One term of the user's. Times are milliseconds since the epoch. */
export interface DictionaryEntry {
  id: string
  word: string
  /** How the term is heard; may list several variants, separated by ",", "/" or ";". */
  pronunciation: string | null
  category: DictionaryCategory
  /** How many dictations it has corrected. */
  usageCount: number
  lastUsedAt: number | null
  createdAt: number
  updatedAt: number
}

export interface NewDictionaryEntry {
  word: string
  pronunciation?: string | null
  category?: DictionaryCategory
}

/** A field that is left out stays as it is; a `pronunciation` of null is cleared. */
export interface DictionaryUpdate extends Partial<NewDictionaryEntry> {
  id: string
}

export interface DictionaryPageRequest {
  /** From 0. */
  page: number
  pageSize: number
}

export interface DictionarySearchRequest extends DictionaryPageRequest {
  query: string
}

export interface DictionaryListPage {
  entries: DictionaryEntry[]
  /** Matching entries on all pages together. */
  total: number
  page: number
  pageSize: number
  totalPages: number
}

export interface DictionaryImportRequest {
  /** Empty: the user is asked for a file. */
  filePath: string
  format: DictionaryFormat
}

export interface DictionaryImportOutcome {
  imported: number
  /** Already in the dictionary, or twice in the file. */
  skipped: number
  /** Not a usable entry. */
  errors: number
}
