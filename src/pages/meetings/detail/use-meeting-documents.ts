import { useEffect, useState } from 'react'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import { desktopApi } from '../../desktop-api.ts'
import { useSnapshot } from '../../observable.ts'
import { outcomeOf } from '../answers.ts'
import { defaultDraftStorage } from '../drafts.ts'
import { MeetingDocumentsStore } from './documents-store.ts'

export function useMeetingDocuments(initial: readonly MeetingDocument[], onFailed: (message: string) => void) {
  const [store] = useState(() => {
    const { meetingMode } = desktopApi
    const port = {
      saveContent: (documentId: string, content: string) =>
        outcomeOf(meetingMode.updateDocument({ documentId, content })),
      remove: (documentId: string) => outcomeOf(meetingMode.deleteDocument({ documentId })),
    }
    return new MeetingDocumentsStore(initial, port, { drafts: defaultDraftStorage() })
  })
  const { documents, error } = useSnapshot(store)
  useEffect(() => () => void store.flushAll(), [store])
  useEffect(() => {
    if (error === null) return
    store.clearError()
    onFailed(error)
  }, [error, store, onFailed])
  return { documents, store }
}
