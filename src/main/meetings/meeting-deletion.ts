import { eq } from 'drizzle-orm'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { emptyWriteAheadLog, getDatabase } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { meetingDocuments, meetingMemos, meetingSessions } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { deleteMeetingAudio } from './meeting-audio.ts'
import { cancelMeetingChat, clearMeetingChatHistory } from './meeting-chat.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { meetingOrThrow } from './meeting-records.ts'

const log = getLogger('MeetingModeService')

/** A meeting with everything that belongs to it, its recording included. */
export function deleteSession(id: string): void {
  meetingOrThrow(id)
  if (getMeetingModeService().getStateInfo().sessionId === id) {
    throw new VyraError(ErrorCode.MeetingAlreadyRecording, '녹음 중인 회의는 삭제할 수 없습니다')
  }
  getDatabase().transaction((database) => {
    database.delete(meetingMemos).where(eq(meetingMemos.sessionId, id)).run()
    database.delete(meetingDocuments).where(eq(meetingDocuments.sessionId, id)).run()
    database.delete(meetingSessions).where(eq(meetingSessions.id, id)).run()
  })
  emptyWriteAheadLog()
  syncQueue.pushDelete('meetings', id)
  cancelMeetingChat(id)
  clearMeetingChatHistory(id)
  deleteMeetingAudio(id)
  log.info(`회의 세션 삭제: ${id}`)
}
