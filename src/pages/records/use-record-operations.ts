import { useCallback, useMemo, useRef, useState } from 'react'
import { ErrorCode } from '../../shared/error-codes.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import type { RecordOperations } from './record-operations.ts'
import type { RecordsListStore } from './records-list-store.ts'

interface Page {
  list: RecordsListStore
  onTagClick: (tag: string) => void
  onTagsChanged: () => void
  /** The record leaves the screen, for now or for good. */
  onHidden: (id: string) => void
  onDeleted: () => void
}

/** What the cards can do to a record. The object stays the same for the life of the page. */
export function useRecordOperations(page: Page): { operations: RecordOperations; hidden: ReadonlySet<string> } {
  const { t } = useI18n()
  const notify = useNotify()
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set())
  const latest = useRef({ page, t, notify })
  latest.current = { page, t, notify }

  const show = useCallback((id: string) => {
    setHidden((before) => {
      const next = new Set(before)
      next.delete(id)
      return next
    })
  }, [])

  const operations = useMemo<RecordOperations>(() => {
    const fail = (key: string) => latest.current.notify({ message: latest.current.t(key), severity: 'error' })

    const commitDelete = async ({ id }: HistoryEntry) => {
      const answer = await desktopApi.history.delete({ id }).catch(() => null)
      // Deleted meanwhile in another way is deleted all the same.
      const isGone = answer?.success || answer?.error.code === ErrorCode.HistoryNotFound
      if (isGone) {
        latest.current.page.list.remove(id)
        latest.current.page.onDeleted()
      } else {
        fail('records.deleteFailed')
      }
      show(id)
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
      onDelete(entry) {
        setHidden((before) => new Set(before).add(entry.id))
        latest.current.page.onHidden(entry.id)
        latest.current.notify({
          message: latest.current.t('common.deleted'),
          action: { label: latest.current.t('common.undo'), onClick: () => show(entry.id) },
          onExpire: () => void commitDelete(entry),
        })
      },
      async onToggleFavorite({ id, isFavorite }) {
        const { list } = latest.current.page
        list.patch(id, { isFavorite: !isFavorite })
        const answer = await desktopApi.history.setFavorite({ id, isFavorite: !isFavorite }).catch(() => null)
        if (answer?.success) return
        list.patch(id, { isFavorite })
        fail('records.favoriteFailed')
      },
      async onUpdate({ id }, fields) {
        const answer = await desktopApi.history.update({ id, ...fields }).catch(() => null)
        if (answer?.success && answer.data) {
          latest.current.page.list.patch(id, answer.data)
          return true
        }
        fail('records.status.error')
        return false
      },
      onTagClick: (tag) => latest.current.page.onTagClick(tag),
      onTagsChanged: () => latest.current.page.onTagsChanged(),
    }
  }, [show])

  return { operations, hidden }
}
