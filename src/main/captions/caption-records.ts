import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { getDatabase } from '../data/database.ts'
import { deleteSyncState, listSyncStates, setSyncState } from '../data/sync-state.ts'
import { recordNowOrLater } from '../records/held-records.ts'
import { getHistoryService } from '../records/history-service.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'

/** Keys of the rows with the words of captions whose record isn't written yet. */
const WITHOUT_RECORD = 'captionWords:'

const log = getLogger('CaptionService')

export interface CaptionedWords {
  text: string
  wordCount: number
  durationSec: number
}

/** Holds what was said so far for the next start, should the program not live to write the record. */
export function noteCaptions(sessionId: string, said: CaptionedWords): void {
  try {
    setSyncState(WITHOUT_RECORD + sessionId, JSON.stringify(said))
  } catch (thrown) {
    log.warn(`Captions are not noted: ${causeOf(thrown)}`)
  }
}

/** Answers the record's id. What the database refuses is kept once it takes it. */
export function keepCaptions(sessionId: string, said: CaptionedWords): string {
  return recordNowOrLater(sessionId, (now) => record(WITHOUT_RECORD + sessionId, said, now)).id
}

/** Makes records of the captions that an earlier run of the program could not keep. */
export function keepInterruptedCaptions(): void {
  for (const { key, value, updatedAt } of listSyncStates(WITHOUT_RECORD)) record(key, JSON.parse(value), updatedAt)
}

function record(key: string, { text, wordCount, durationSec }: CaptionedWords, createdAt: number): HistoryEntry {
  return getDatabase().transaction(() => {
    deleteSyncState(key)
    return getHistoryService().create({
      originalText: text,
      mode: 'caption',
      status: 'completed',
      duration: durationSec,
      wordCount,
      sttModel: configGet('sttModelId'),
      appVersion: app.getVersion(),
      createdAt,
    })
  })
}
