import { useSyncExternalStore } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'

/** Items whose deletion waits for its notice to end: hidden from every list of the window. */
let hiddenIds: ReadonlySet<string> = new Set()
const listeners = new Set<() => void>()

function replaceHidden(change: (ids: Set<string>) => boolean): void {
  const next = new Set(hiddenIds)
  if (!change(next)) return
  hiddenIds = next
  for (const listener of [...listeners]) listener()
}

function hideDeferred(id: string): void {
  replaceHidden((ids) => !ids.has(id) && Boolean(ids.add(id)))
}

function revealDeferred(id: string): void {
  replaceHidden((ids) => ids.delete(id))
}

/** Another device, or another account, may have it again. */
function revealOnReturn(id: string): void {
  const unsubscribe = desktopApi.app.onDataChanged(({ type }) => {
    if (type !== 'cloud-sync') return
    unsubscribe()
    revealDeferred(id)
  })
}

function deferredHiddenSnapshot(): ReadonlySet<string> {
  return hiddenIds
}

function subscribeDeferredHidden(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** For lists that delete nothing themselves. */
export function useDeferredHidden(): ReadonlySet<string> {
  return useSyncExternalStore(subscribeDeferredHidden, deferredHiddenSnapshot)
}

export function withoutHidden<Item extends { id: string }>(
  items: readonly Item[],
  hidden: ReadonlySet<string>,
): Item[] {
  return items.filter((item) => !hidden.has(item.id))
}

interface DeferredDeleteRequest {
  id: string
  message?: string
  /** What is said when it fails and the item comes back. */
  failure?: string
  /** Answers whether the main process really deleted it. */
  commit: () => Promise<boolean>
  onCommitted?: () => void
}

/** Takes an item off every list at once and deletes it for good only when its notice ends without an undo. */
export function useDeferredDelete() {
  const { t } = useI18n()
  const notify = useNotify()
  const hidden = useDeferredHidden()

  const remove = ({ id, message, failure, commit, onCommitted }: DeferredDeleteRequest) => {
    hideDeferred(id)
    notify({
      message: message ?? t('common.deleted'),
      action: { label: t('common.undo'), onClick: () => revealDeferred(id) },
      onExpire: async () => {
        if (await commit().catch(() => false)) {
          revealOnReturn(id)
          onCommitted?.()
          return
        }
        revealDeferred(id)
        notify({ message: failure ?? t('tools.deleteFailed'), severity: 'error' })
      },
    })
  }
  return { hidden, remove }
}
