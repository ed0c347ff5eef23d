import { causeOf } from '../../../shared/errors.ts'
import { getDatabase } from '../../data/database.ts'
import { RefusedWrites } from '../../data/refused-writes.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { getLogger } from '../../system/logger.ts'
import { findMeeting } from '../meeting-records.ts'
import { clearMark, closeInterruptedMeetings } from './interrupted-recordings.ts'
import type { LocalRecordingLedger } from './local-recording-ledger.ts'
import type { MeetingRecordingSession, MeetingRecordingSnapshot } from './meeting-recording-session.ts'
import {
  checkpointRecording,
  insertRecordingMeeting,
  type MeetingChanges,
  type RecordingOutcome,
  saveRecordedMeeting,
  updateMeeting,
  wordsOf,
} from './recording-rows.ts'

const log = getLogger('MeetingModeService')

/** Keeps a recording in the database from its first second on, so that nothing that ends the program loses it. */
export class RecordingKeeper {
  readonly #ledger: LocalRecordingLedger
  readonly #refused = new RefusedWrites()
  /** As the database has them. */
  #saved: MeetingChanges = {}

  constructor(ledger: LocalRecordingLedger) {
    this.#ledger = ledger
  }

  begin(id: string, startedAt: number): void {
    // Without its mark nothing would ever end a recording that is cut off.
    getDatabase().transaction(() => {
      insertRecordingMeeting(id, startedAt)
      this.#ledger.mark(id)
    })
    this.#saved = {}
  }

  saveSoFar(session: MeetingRecordingSession): void {
    const { gaps, ...texts } = wordsOf(session.checkpoint(false))
    const { rawTranscript, editedTranscript } = this.#saved
    const hasNews = texts.rawTranscript !== rawTranscript || texts.editedTranscript !== editedTranscript
    try {
      checkpointRecording(session.id, { gaps, ...(hasNews && texts) })
      this.#saved = texts
    } catch (thrown) {
      log.warn(`전사 중간 저장 실패: ${causeOf(thrown)}`)
    }
  }

  save(snapshot: MeetingRecordingSnapshot, outcome: RecordingOutcome): void {
    // A mark that outlived the recording would keep what other devices do with the meeting away for good.
    getDatabase().transaction(() => {
      saveRecordedMeeting(snapshot, outcome)
      clearMark(this.#ledger, snapshot.id)
    })
  }

  /** As soon as the database takes it, which just refused it. */
  saveLater(snapshot: MeetingRecordingSnapshot, outcome: RecordingOutcome): void {
    const { id } = snapshot
    this.#refused.add(id, () => {
      if (!findMeeting(id)) return false
      this.save(snapshot, outcome)
      safeSendToRenderer('app:dataChanged', { type: 'meeting-changed', sessionId: id })
      return true
    })
  }

  retryUnsaved(): void {
    this.#refused.retry()
  }

  /** Answers whether the database took it. */
  saveFailure(id: string, errorMessage: string, more: MeetingChanges = {}): boolean {
    try {
      updateMeeting(id, { ...more, status: 'error', errorMessage })
      syncQueue.pushOne('meetings', id)
      // Not before: a marked meeting that still counts as running is closed at the next start.
      clearMark(this.#ledger, id)
      return true
    } catch (thrown) {
      log.error(`후처리 오류 기록 실패: ${causeOf(thrown)}`)
      return false
    }
  }

  closeInterrupted(runningId: string | undefined): number {
    return closeInterruptedMeetings(this.#ledger, runningId)
  }
}
