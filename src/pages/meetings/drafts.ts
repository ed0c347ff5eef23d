import type { MeetingDocument } from '../../shared/meetings/documents.ts'

/**
 * Typed text that no database has yet, kept in the window's own storage: it outlives a failed save,
 * another page and a quit.
 */
export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

export const notepadStorageKey = (meetingId: string) => `vyra.meeting.notepad.${meetingId}`
/** For the id of the note that the notepad has become. */
export const notepadMemoStorageKey = (meetingId: string) => `vyra.meeting.notepadMemo.${meetingId}`

const documentsPrefix = (meetingId: string) => `vyra.meeting.document.${meetingId}.`

export function documentStorageKey({ sessionId, id }: Pick<MeetingDocument, 'sessionId' | 'id'>): string {
  return `${documentsPrefix(sessionId)}${id}`
}

export function defaultDraftStorage(): DraftStorage | null {
  try {
    return window.localStorage
  } catch {
    return null
  }
}

export function loadDraft(storage: DraftStorage | null, key: string): string {
  try {
    return storage?.getItem(key) ?? ''
  } catch {
    return ''
  }
}

/** Blank text leaves nothing behind. Answers whether the text is safe. */
export function saveDraft(storage: DraftStorage | null, key: string, text: string): boolean {
  if (!storage) return false
  try {
    if (text.trim()) storage.setItem(key, text)
    else storage.removeItem(key)
    return true
  } catch {
    return false
  }
}

export function hasMeetingDrafts(storage: DraftStorage | null, meetingId: string): boolean {
  const keys = [notepadStorageKey(meetingId), ...documentKeys(storage, meetingId)]
  return keys.some((key) => loadDraft(storage, key) !== '')
}

export function clearMeetingDrafts(storage: DraftStorage | null, meetingId: string): void {
  const keys = [notepadStorageKey(meetingId), notepadMemoStorageKey(meetingId), ...documentKeys(storage, meetingId)]
  for (const key of keys) saveDraft(storage, key, '')
}

function documentKeys(storage: DraftStorage | null, meetingId: string): string[] {
  return Object.keys(storage ?? {}).filter((key) => key.startsWith(documentsPrefix(meetingId)))
}
