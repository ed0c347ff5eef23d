import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { emptyWriteAheadLog } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { getLogger } from '../system/logger.ts'
import { cancelMeetingChat, clearMeetingChatHistory } from './meeting-chat.ts'
import { getMeetingModeService } from './meeting-mode-service.ts'
import { meetingOrThrow } from './meeting-records.ts'
import { removeMeeting } from './meeting-removal.ts'

const log = getLogger('MeetingModeService')

/** A meeting with everything that belongs to it, its recording included. */
export function deleteSession(id: string): void {
  meetingOrThrow(id)
  if (getMeetingModeService().getStateInfo().sessionId === id) {
    throw new VyraError(ErrorCode.MeetingAlreadyRecording, '녹음 중인 회의는 삭제할 수 없습니다').because(
      'meetings.failure.stillRecording',
    )
  }
  // In one transaction: a deletion that the cloud never hears of would come back.
  removeMeeting(id, () => syncQueue.pushDelete('meetings', id))
  emptyWriteAheadLog()
  cancelMeetingChat(id)
  clearMeetingChatHistory(id)
  log.info(`회의 세션 삭제: ${id}`)
}
