/*
 * Maps history records to their rows on the server and leaves listing, sending and receiving to
 * the shared row helpers. Fields marked as staying here, such as the audio path and the error
 * code, take no part in the exchange. Only deleting takes steps of its own: towards the server the
 * recordings go before the rows, and on this device it runs through the history's own deletion.
 */
import { HISTORY_MODES, HISTORY_STATUSES } from '../../../shared/records/types.ts'
import { history } from '../../data/tables.ts'
import { deleteHistoryLocally } from '../../records/history-deletion.ts'
import { purgeRemoteAudio } from '../audio-sync.ts'
import type { TableAdapter } from '../sync-types.ts'
import { beginning, choice, count, decimal, flag, integer, requiredText, STAYS_HERE, text, textOr } from './columns.ts'
import { hasRow, listVersions, putRow, readRows } from './local-rows.ts'
import { receiveRow } from './receive-row.ts'
import { deleteRemote, sendRows } from './send-rows.ts'
import { syncedRows } from './synced-rows.ts'

/** The server never learns in which program the words were spoken. */
const rows = syncedRows<typeof history.$inferSelect>(
  'history',
  {
    title: text('title'),
    originalText: requiredText('original_text'),
    polishedText: text('polished_text'),
    focusedApp: STAYS_HERE,
    focusedAppName: STAYS_HERE,
    focusedAppWindowTitle: STAYS_HERE,
    mode: choice('mode', HISTORY_MODES),
    status: choice('status', HISTORY_STATUSES),
    errorCode: STAYS_HERE,
    audioLocalPath: STAYS_HERE,
    duration: decimal('duration'),
    detectedLanguage: text('detected_language'),
    micDevice: text('mic_device'),
    wordCount: count('word_count'),
    sttModel: text('stt_model'),
    llmModel: text('llm_model'),
    sttLatencyMs: integer('stt_latency_ms'),
    llmLatencyMs: integer('llm_latency_ms'),
    appVersion: textOr('app_version', '1.0.0'),
    summaryText: text('summary_text'),
    isFavorite: flag('is_favorite'),
    createdAt: beginning('created_at', 'once'),
  },
  (ids) => readRows(history, ids),
)

export const historyAdapter: TableAdapter = {
  entity: 'history',
  rows,
  listLocalVersions: () => listVersions(history),
  hasLocal: (id) => hasRow(history, id),
  push: (context, ids) => sendRows(context, rows, ids),
  async pushDeletes(context, ids) {
    // Awaited first, so that if it throws, the rows are not deleted and still name the records
    // whose recordings remain.
    await purgeRemoteAudio(context, 'history_id', ids)
    return deleteRemote(context, 'history', ids)
  },
  // Mode and status have no fallback value, so a row with one this program does not know is not
  // stored at all, whereas a missing word count simply becomes 0.
  applyRemote: (row) => receiveRow(rows, row, { put: (values, stored) => putRow(history, values, stored) }),
  // Turns the number of deleted records into a yes or no: an id that is not here gives 0 and so
  // false.
  deleteLocal: (id) => deleteHistoryLocally({ ids: [id] }).deleted > 0,
}
