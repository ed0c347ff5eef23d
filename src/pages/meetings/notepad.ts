import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { type DraftStorage, fieldStorageKey, loadDraft, saveDraft } from './drafts.ts'

function notepadStorageKey(meetingId: string): string {
  return fieldStorageKey('notepad', meetingId)
}

export function loadNotepad(storage: DraftStorage | null, meetingId: string): string {
  return loadDraft(storage, notepadStorageKey(meetingId))
}

export function saveNotepad(storage: DraftStorage | null, meetingId: string, text: string): boolean {
  return saveDraft(storage, notepadStorageKey(meetingId), text)
}

/**
 * Makes what the notepad holds a note of the meeting, which the other devices get too: one for each notepad, which
 * changes with it. Answers the meeting's notes when that changed them.
 */
export async function syncNotepadMemo(
  storage: DraftStorage | null,
  meetingId: string,
  text: string,
  memos: readonly MeetingMemo[],
  { addMemo, updateMemo }: Pick<typeof desktopApi.meetingMode, 'addMemo' | 'updateMemo'> = desktopApi.meetingMode,
): Promise<MeetingMemo[] | null> {
  const content = text.trim()
  const idKey = fieldStorageKey('notepadMemo', meetingId)
  const memoId = loadDraft(storage, idKey)
  const known = memos.find(({ id }) => id === memoId) ?? memos.findLast((memo) => memo.content === content)
  if (content === (known?.content ?? '')) return null

  const others = memos.filter((memo) => memo !== known)
  const updated = known && (await answerOf(updateMemo({ memoId: known.id, content })))
  if (updated && !updated.success) return null
  // Deleted on another device, it begins anew.
  const answer =
    updated?.data || !content ? updated : await answerOf(addMemo({ content, sessionId: meetingId, meetingId }))
  if (!answer?.success) return null
  saveDraft(storage, idKey, answer.data?.id ?? '')
  return answer.data ? [...others, answer.data] : others
}
