import type { MeetingMemo } from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { type DraftStorage, loadDraft, notepadMemoStorageKey, notepadStorageKey, saveDraft } from './drafts.ts'

/** What was written and isn't a note of the meeting yet. */
export function loadNotepad(storage: DraftStorage | null, meetingId: string): string {
  return loadDraft(storage, notepadStorageKey(meetingId))
}

export function saveNotepad(storage: DraftStorage | null, meetingId: string, text: string): boolean {
  return saveDraft(storage, notepadStorageKey(meetingId), text)
}

/** The note that the notepad has become, as it is by now. */
export function findNotepadMemo(
  storage: DraftStorage | null,
  meetingId: string,
  memos: readonly MeetingMemo[],
): MeetingMemo | undefined {
  const memoId = loadDraft(storage, notepadMemoStorageKey(meetingId))
  return memos.find(({ id }) => id === memoId)
}

/**
 * Makes what was written a note of the meeting, which the other devices get too: one for each notepad, which changes
 * with it. Answers the meeting's notes, or nothing where that failed.
 */
export async function keepAsMemo(
  storage: DraftStorage | null,
  meetingId: string,
  text: string,
  memos: readonly MeetingMemo[],
  { addMemo, updateMemo }: Pick<typeof desktopApi.meetingMode, 'addMemo' | 'updateMemo'> = desktopApi.meetingMode,
): Promise<MeetingMemo[] | null> {
  const content = text.trim()
  const known = findNotepadMemo(storage, meetingId, memos)
  let memo: MeetingMemo | null = null
  if (known) {
    const updated = await answerOf(updateMemo({ memoId: known.id, content }))
    if (!updated.success) return null
    memo = updated.data
  }
  // Deleted on another device, it begins anew.
  if (!memo && content) {
    const added = await answerOf(addMemo({ content, sessionId: meetingId, meetingId }))
    if (!added.success) return null
    memo = added.data
  }
  saveDraft(storage, notepadMemoStorageKey(meetingId), memo?.id ?? '')
  if (loadNotepad(storage, meetingId) === text) saveNotepad(storage, meetingId, '')
  const others = memos.filter((other) => other !== known)
  return memo ? [...others, memo] : others
}
