import type { MeetingDocument } from '../../shared/meetings/documents.ts'

/**
 * Typed text that no database has yet, kept in the window's own storage: it outlives a failed save,
 * another page and a quit.
 */
export type DraftStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

const FIELDS = [
  'notepad',
  'notepadMemo',
  'notepadSent',
  'question',
  'title',
  'documentTemplate',
  'documentTitle',
  'documentPrompt',
] as const

export function fieldStorageKey(field: (typeof FIELDS)[number], meetingId: string): string {
  return `vyra.meeting.${field}.${meetingId}`
}

/** Also what was saved since: another computer may delete the meeting with it. */
const typed = new Map<string, string>()

/** What was typed into a meeting's notes and documents since the window was opened. */
export function typedTexts(meetingId: string): string {
  const isText = (key: string) =>
    key === fieldStorageKey('notepad', meetingId) ||
    (key.startsWith(documentsPrefix(meetingId)) && !key.endsWith(WRITTEN_ON))
  return [...typed].flatMap(([key, text]) => (isText(key) ? text : [])).join('\n\n')
}

export function typedInto(document: Pick<MeetingDocument, 'sessionId' | 'id'>): string {
  return typed.get(documentStorageKey(document)) ?? ''
}

const documentsPrefix = (meetingId: string) => `vyra.meeting.document.${meetingId}.`

export function documentStorageKey({ sessionId, id }: Pick<MeetingDocument, 'sessionId' | 'id'>): string {
  return `${documentsPrefix(sessionId)}${id}`
}

const WRITTEN_ON = '.writtenOn'

/** Of the text that a document's draft was written on: another computer may have changed it before the next visit. */
export function writtenOnStorageKey(document: Pick<MeetingDocument, 'sessionId' | 'id'>): string {
  return documentStorageKey(document) + WRITTEN_ON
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
  if (text.trim()) typed.set(key, text)
  if (!storage) return false
  try {
    if (text.trim()) storage.setItem(key, text)
    else storage.removeItem(key)
    return true
  } catch {
    return false
  }
}

export function clearMeetingDrafts(storage: DraftStorage | null, meetingId: string): void {
  for (const field of FIELDS) saveDraft(storage, fieldStorageKey(field, meetingId), '')
  const ofDocuments = Object.keys(storage ?? {}).filter((key) => key.startsWith(documentsPrefix(meetingId)))
  for (const key of ofDocuments) saveDraft(storage, key, '')
  for (const key of typed.keys()) if (key.includes(meetingId)) typed.delete(key)
}
