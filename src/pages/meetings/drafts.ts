import type { MeetingDocument } from '../../shared/meetings/documents.ts'

/**
 * Typed text that no database has yet, kept in the window's own storage: it outlives a failed save,
 * another page and a quit.
 */
export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

const TYPED_FIELDS = ['notepad', 'question', 'title', 'documentTitle', 'documentPrompt'] as const
const FIELDS = [...TYPED_FIELDS, 'notepadMemo', 'notepadSent', 'documentTemplate'] as const

export function fieldStorageKey(field: (typeof FIELDS)[number], meetingId: string): string {
  return `vyra.meeting.${field}.${meetingId}`
}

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
  const keys = TYPED_FIELDS.map((field) => fieldStorageKey(field, meetingId))
  return [...keys, ...documentKeys(storage, meetingId)].some((key) => loadDraft(storage, key) !== '')
}

export function clearMeetingDrafts(storage: DraftStorage | null, meetingId: string): void {
  const keys = FIELDS.map((field) => fieldStorageKey(field, meetingId))
  for (const key of [...keys, ...documentKeys(storage, meetingId)]) saveDraft(storage, key, '')
}

function documentKeys(storage: DraftStorage | null, meetingId: string): string[] {
  return Object.keys(storage ?? {}).filter((key) => key.startsWith(documentsPrefix(meetingId)))
}
