import { readFile, stat } from 'node:fs/promises'
import { ErrorCode, ipcError } from '../../shared/errors.ts'
import { audioMimeType } from '../../shared/records/audio-mime-type.ts'
import type { HistoryAudioSource, HistoryEntry } from '../../shared/records/types.ts'
import { handle } from '../ipc/handle.ts'
import { getCloudSyncService } from '../unavailable/cloud-account.ts'
import { getHistoryService } from './history-service.ts'

/** A larger recording is never copied into a reply. */
const MAX_LOCAL_AUDIO_BYTES = 104_857_600

const unread = (message: string) => ({ code: ErrorCode.DBQueryFailed, message })
const unwritten = (message: string) => ({ code: ErrorCode.DBWriteFailed, message })
const notFound = (id: string) => ipcError(ErrorCode.HistoryNotFound, `History entry not found: ${id}`)

export function registerHistoryHandlers(): void {
  const service = getHistoryService()
  handle('history:getAll', (params) => service.getAll(params ?? {}), unread('Failed to get history'))
  handle('history:getById', ({ id }) => service.getById(id), unread('Failed to get history entry'))
  handle('history:search', (params) => service.search(params), unread('Failed to search history'))
  handle('stats:getSummary', () => service.getStats(), unread('Failed to get stats'))
  handle(
    'history:update',
    (patch) => service.update(patch) ?? notFound(patch.id),
    unwritten('Failed to update history entry'),
  )
  handle(
    'history:setFavorite',
    ({ id, isFavorite }) => service.setFavorite(id, isFavorite === true) ?? notFound(id),
    unwritten('Failed to update favorite'),
  )
  handle(
    'history:delete',
    ({ id }) => (service.delete(id) ? undefined : notFound(id)),
    unwritten('Failed to delete history entry'),
  )
  handle('history:deleteAll', () => service.deleteAll(), unwritten('Failed to delete all history'))
  handle(
    'history:getAudio',
    ({ id }) => {
      const entry = service.getById(id)
      return entry ? findAudio(entry) : notFound(id)
    },
    unread('Failed to load audio'),
  )
}

async function findAudio({ id, audioLocalPath }: HistoryEntry): Promise<HistoryAudioSource | undefined> {
  if (audioLocalPath && (await isPlayable(audioLocalPath))) {
    const bytes = await readFile(audioLocalPath)
    return { kind: 'local', bytes, mimeType: audioMimeType(audioLocalPath) ?? 'audio/wav' }
  }
  const url = await getCloudSyncService().createHistoryAudioUrl(id)
  return url ? { kind: 'remote', url } : undefined
}

async function isPlayable(path: string): Promise<boolean> {
  try {
    const file = await stat(path)
    return file.isFile() && file.size <= MAX_LOCAL_AUDIO_BYTES
  } catch {
    return false
  }
}
