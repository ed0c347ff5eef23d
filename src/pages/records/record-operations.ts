import type { HistoryEntry, HistoryUpdate } from '../../shared/records/types.ts'

/** What a card asks of the page that owns the list. */
export interface RecordOperations {
  onCopy: (text: string) => Promise<boolean>
  onDelete: (entry: HistoryEntry) => void
  onToggleFavorite: (entry: HistoryEntry) => void
  onUpdate: (entry: HistoryEntry, fields: Omit<HistoryUpdate, 'id'>) => Promise<boolean>
  onTagClick?: (tag: string) => void
  onTagsChanged?: () => void
}
