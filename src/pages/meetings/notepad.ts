import { joinLines } from '../../shared/joined-lines.ts'
import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { type DraftStorage, fieldStorageKey, loadDraft, saveDraft } from './drafts.ts'

function notepadStorageKey(meetingId: string): string {
  return fieldStorageKey('notepad', meetingId)
}

/** Where nothing was written since, it shows what another device has made of its note. */
export function loadNotepad(
  storage: DraftStorage | null,
  meetingId: string,
  memos: readonly MeetingMemo[] = [],
): string {
  const text = loadDraft(storage, notepadStorageKey(meetingId))
  const sentKey = fieldStorageKey('notepadSent', meetingId)
  const memoId = loadDraft(storage, fieldStorageKey('notepadMemo', meetingId))
  const memo = memos.find(({ id }) => id === memoId)
  const sent = loadDraft(storage, sentKey)
  if (!memo || memo.content === sent || text.trim() !== sent) return text
  saveNotepad(storage, meetingId, memo.content)
  saveDraft(storage, sentKey, memo.content)
  return memo.content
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
  const sentKey = fieldStorageKey('notepadSent', meetingId)
  const sent = loadDraft(storage, sentKey)
  // Else what another device wrote meanwhile, or deleted, would come back as it was here.
  if (content === sent) return null
  const memoId = loadDraft(storage, idKey)
  const known = memos.find(({ id }) => id === memoId) ?? memos.findLast((memo) => memo.content === content)
  if (content === (known?.content ?? '')) return null

  const others = memos.filter((memo) => memo !== known)
  const joined = known && joinLines(sent.split('\n'), content, known.content)
  const updated = known && (await answerOf(updateMemo({ memoId: known.id, content: joined ?? content })))
  if (updated && !updated.success) return null
  // Deleted on another device, it begins anew.
  const answer =
    updated?.data || !content ? updated : await answerOf(addMemo({ content, sessionId: meetingId, meetingId }))
  if (!answer?.success) return null
  saveDraft(storage, idKey, answer.data?.id ?? '')
  saveDraft(storage, sentKey, content)
  return answer.data ? [...others, answer.data] : others
}
