import { eq } from 'drizzle-orm'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { rowsOfAccounts } from '../data/local-row-owners.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { deleteSyncState, listSyncStates, setSyncState } from '../data/sync-state.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { deleteMeetingAudio } from './meeting-audio.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { meetingOrThrow } from './meeting-records.ts'
import { cancelMeetingChat, clearMeetingChatHistory } from './model-work/meeting-chat.ts'

const log = getLogger('MeetingModeService')

/** Keys of the rows that name deleted meetings whose sound may still be there. */
const REMOVAL = 'meetingAudioRemoval:'

/** For the user, who may still be recording it. */
export function deleteSession(id: string): void {
  meetingOrThrow(id)
  if (getMeetingModeService().getStateInfo().sessionId === id) {
    throw new VyraError(ErrorCode.MeetingAlreadyRecording, '녹음 중인 회의는 삭제할 수 없습니다').because(
      'meetings.failure.stillRecording',
    )
  }
  // In one transaction: a deletion that the cloud never hears of would come back.
  deleteMeetingLocally(id, () => syncQueue.pushDelete('meetings', id))
  emptyWriteAheadLog()
  cancelMeetingChat(id)
  clearMeetingChatHistory(id)
  log.info(`회의 세션 삭제: ${id}`)
}

/**
 * Removes a meeting with everything that belongs to it, its recording included, and answers whether it was
 * there. `alongside` runs in the same transaction.
 */
export function deleteMeetingLocally(id: string, alongside?: () => void): boolean {
  const isOfAccount = rowsOfAccounts(getDatabase().$client, 'meeting_sessions').has(id)
  const isRemoved = getDatabase().transaction((database) => {
    database.delete(meetingMemos).where(eq(meetingMemos.sessionId, id)).run()
    database.delete(meetingDocuments).where(eq(meetingDocuments.sessionId, id)).run()
    if (database.delete(meetingSessions).where(eq(meetingSessions.id, id)).run().changes === 0) return false
    // Afterwards nothing else knows of the file.
    if (!isOfAccount) setSyncState(REMOVAL + id, '')
    alongside?.()
    return true
  })
  if (isRemoved && !isOfAccount) removeSound(id)
  return isRemoved
}

/** Removes the sound that a deletion left behind, because it was held or the program ended, now and for each account to come. */
export function finishMeetingRemovals(): void {
  const finish = () => {
    for (const { key } of listSyncStates(REMOVAL)) removeSound(key.slice(REMOVAL.length))
  }
  onAccountScopeChanged(finish)
  finish()
}

function removeSound(id: string): void {
  if (deleteMeetingAudio(id)) deleteSyncState(REMOVAL + id)
}
