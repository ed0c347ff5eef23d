import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { type DraftStorage, fieldStorageKey, loadDraft, saveDraft } from './drafts.ts'

export function notepadStorageKey(meetingId: string): string {
  return fieldStorageKey('notepad', meetingId)
}

export function loadNotepad(storage: DraftStorage | null, meetingId: string): string {
  return loadDraft(storage, notepadStorageKey(meetingId))
}

export function saveNotepad(storage: DraftStorage | null, meetingId: string, text: string): boolean {
  return saveDraft(storage, notepadStorageKey(meetingId), text)
}

/** Makes what the notepad holds a note of the meeting, which the other devices get too. */
export async function syncNotepadMemo(
  storage: DraftStorage | null,
  meetingId: string,
  text: string,
  { addMemo }: Pick<typeof desktopApi.meetingMode, 'addMemo'> = desktopApi.meetingMode,
): Promise<MeetingMemo | null> {
  saveNotepad(storage, meetingId, text)
  const content = text.trim()
  if (!content) return null
  const answer = await answerOf(addMemo({ content, sessionId: meetingId, meetingId }))
  return answer.success ? answer.data : null
}
