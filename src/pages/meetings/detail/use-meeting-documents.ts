import { useEffect, useState } from 'react'
import type { Failure } from '../../../shared/errors.ts'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import { desktopApi } from '../../desktop-api.ts'
import { useSnapshot } from '../../observable.ts'
import { outcomeOf } from '../answers.ts'
import { defaultDraftStorage } from '../drafts.ts'
import { AUTOSAVE_MS, type MeetingDocumentsPort, MeetingDocumentsStore } from './documents-store.ts'

type DocumentRequests = Pick<typeof desktopApi.meetingMode, 'updateDocument' | 'deleteDocument'>

function meetingDocumentsPortFromApi(meetingMode: DocumentRequests): MeetingDocumentsPort {
  return {
    saveContent: (documentId, content) => outcomeOf(meetingMode.updateDocument({ documentId, content })),
    remove: (documentId) => outcomeOf(meetingMode.deleteDocument({ documentId })),
  }
}

export function useMeetingDocuments(initial: readonly MeetingDocument[], onFailed: (error: Failure) => void) {
  const [store] = useState(() => {
    const port = meetingDocumentsPortFromApi(desktopApi.meetingMode)
    return new MeetingDocumentsStore(initial, port, AUTOSAVE_MS, defaultDraftStorage())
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
