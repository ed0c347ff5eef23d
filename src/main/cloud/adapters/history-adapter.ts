import { HISTORY_MODES, HISTORY_STATUSES } from '../../../shared/records/types.ts'
import { history } from '../../data/tables.ts'
import { deleteHistoryLocally } from '../../records/history-deletion.ts'
import { purgeRemoteAudio } from '../audio-sync.ts'
import type { RemoteRow } from '../remote-port.ts'
import type { TableAdapter } from '../sync-types.ts'
import { hasRow, listVersions, storeRemoteRow } from './local-rows.ts'
import { deleteRemote, pushRows } from './upload.ts'
import { int, iso, isUuid, ms, num, oneOf, str } from './values.ts'

export const historyAdapter: TableAdapter = {
  entity: 'history',
  pull: {},
  listLocalVersions: () => listVersions(history),
  hasLocal: (id) => hasRow(history, id),
  push: (context, ids) => pushRows(context, 'history', { table: history, ids }, historyToRemote),
  async pushDeletes(context, ids) {
    await purgeRemoteAudio(context, 'history_id', ids)
    return deleteRemote(context, 'history', ids)
  },
  applyRemote(row) {
    const { id } = row
    const originalText = str(row.original_text)
    const mode = oneOf(row.mode, HISTORY_MODES)
    const status = oneOf(row.status, HISTORY_STATUSES)
    if (!isUuid(id) || originalText === null || !mode || !status) return false
    const updatedAt = ms(row.updated_at, Date.now())
    const values = {
      title: str(row.title),
      originalText,
      polishedText: str(row.polished_text),
      mode,
      status,
      duration: num(row.duration) ?? 0,
      detectedLanguage: str(row.detected_language),
      micDevice: str(row.mic_device),
      wordCount: int(row.word_count) ?? 0,
      sttModel: str(row.stt_model),
      llmModel: str(row.llm_model),
      sttLatencyMs: int(row.stt_latency_ms),
      llmLatencyMs: int(row.llm_latency_ms),
      appVersion: str(row.app_version) ?? '1.0.0',
      summaryText: str(row.summary_text),
      isFavorite: row.is_favorite === true,
      updatedAt,
    }
    return storeRemoteRow(history, id, values, { createdAt: ms(row.created_at, updatedAt) })
  },
  deleteLocal: (id) => deleteHistoryLocally({ ids: [id] }).deleted > 0,
}

/** The server stamps the time of the change, and never learns in which program the words were spoken. */
export function historyToRemote(entry: typeof history.$inferSelect, userId: string): RemoteRow {
  return {
    id: entry.id,
    user_id: userId,
    title: entry.title,
    original_text: entry.originalText,
    polished_text: entry.polishedText,
    mode: entry.mode,
    status: entry.status,
    duration: entry.duration,
    detected_language: entry.detectedLanguage,
    mic_device: entry.micDevice,
    word_count: Math.round(entry.wordCount),
    stt_model: entry.sttModel,
    llm_model: entry.llmModel,
    stt_latency_ms: int(entry.sttLatencyMs),
    llm_latency_ms: int(entry.llmLatencyMs),
    app_version: entry.appVersion,
    summary_text: entry.summaryText,
    is_favorite: entry.isFavorite,
    created_at: iso(entry.createdAt),
  }
}
