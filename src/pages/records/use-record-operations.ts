import { type RefObject, useEffect, useMemo, useRef } from 'react'
import { errorText, reasonOr } from '../../shared/errors/explain-error.ts'
import type { Failure } from '../../shared/errors.ts'
import type { HistoryEntry, HistoryUpdate } from '../../shared/records/types.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { answerOf, desktopApi, isDeleted } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useDeferredDelete } from '../tools/use-deferred-delete.ts'
import { useNotify } from '../ui/notices.tsx'
import type { RecordsListStore } from './records-list-store.ts'

/** What a card asks of the page that owns the list. */
export interface RecordOperations {
  onCopy: (text: string) => Promise<boolean>
  onDelete: (entry: HistoryEntry) => void
  onToggleFavorite: (entry: HistoryEntry) => void
  onUpdate: (entry: HistoryEntry, fields: Omit<HistoryUpdate, 'id'>) => Promise<boolean>
  onTagClick?: (tag: string) => void
  onTagsChanged?: () => void
}

interface Page {
  list: RecordsListStore
  onTagClick: (tag: string) => void
  onTagsChanged: () => void
  /** The record leaves the screen, for now or for good. */
  onHidden: (id: string) => void
  onDeleted: () => void
}

/** A deletion may end after its page was left and another was opened. */
let openPage: RefObject<{ page: Page }> | null = null

/** What the cards can do to a record. The object stays the same for the life of the page. */
export function useRecordOperations(page: Page): { operations: RecordOperations; hidden: ReadonlySet<string> } {
  const { t } = useI18n()
  const notify = useNotify()
  const { hidden, remove } = useDeferredDelete()
  const latest = useRef({ page, t, notify, remove })
  latest.current = { page, t, notify, remove }
  useEffect(() => {
    openPage = latest
    return () => {
      openPage = null
    }
  }, [])

  const operations = useMemo<RecordOperations>(() => {
    const fail = (key: TextKey, error?: Failure) => {
      const { notify, t } = latest.current
      notify({ message: error ? reasonOr(key, error, t) : t(key), severity: 'error' })
    }

    return {
      async onCopy(text) {
        try {
          await navigator.clipboard.writeText(text)
          return true
        } catch {
          fail('records.action.copyFailed')
          return false
        }
      },
      onDelete({ id }) {
        latest.current.page.onHidden(id)
        latest.current.remove({
          id,
          failure: latest.current.t('records.deleteFailed'),
          commit: () => isDeleted(desktopApi.history.delete({ id })),
          onCommitted() {
            openPage?.current.page.list.remove(id)
            openPage?.current.page.onDeleted()
          },
        })
      },
      async onToggleFavorite({ id, isFavorite }) {
        const { list } = latest.current.page
        list.patch(id, { isFavorite: !isFavorite })
        const answer = await answerOf(desktopApi.history.setFavorite({ id, isFavorite: !isFavorite }))
        if (answer.success) return
        list.patch(id, { isFavorite })
        fail('records.favoriteFailed', answer.error)
      },
      async onUpdate({ id }, fields) {
        const answer = await answerOf(desktopApi.history.update({ id, ...fields }))
        if (answer.success && answer.data) {
          latest.current.page.list.patch(id, answer.data)
          return true
        }
        latest.current.notify({
          message: errorText(answer.success ? null : answer.error, latest.current.t),
          severity: 'error',
        })
        return false
      },
      onTagClick: (tag) => latest.current.page.onTagClick(tag),
      onTagsChanged: () => latest.current.page.onTagsChanged(),
    }
  }, [])

  return { operations, hidden }
}
