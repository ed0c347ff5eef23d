import { readFile, stat } from 'node:fs/promises'
import { pathToFileURL } from 'node:url'
import { shell } from 'electron'
import { causeOf, ErrorCode, type IPCFailure, ipcError, reasonOf, VyraError } from '../../shared/errors.ts'
import { audioMimeType } from '../../shared/records/audio-mime-type.ts'
import type { HistoryAudioSource, HistoryEntry } from '../../shared/records/types.ts'
import { cloudSyncCredentials } from '../data/cloud-access.ts'
import { handle } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { getHistoryService } from './history-service.ts'
import { getMemoService } from './memo-service.ts'
import { getUnifiedSearchService, validateUnifiedSearchParams } from './unified-search-service.ts'

const log = getLogger('MemoService')

/** A larger one, such as a video that was transcribed, is never copied into a reply: the page reads it itself. */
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

export function registerMemoHandlers(): void {
  const service = getMemoService()
  handle(
    'memo:getTags',
    ({ historyId }) => service.getTagsForEntry(historyId),
    unread('Failed to get tags for history entry'),
  )
  handle('memo:getAllTags', () => service.getAllTags(), unread('Failed to get all tags'))
  handle('memo:searchByTag', (params) => service.searchByTag(params), unread('Failed to search by tag'))
  handle('memo:addTag', ({ historyId, tag }) =>
    orRefusal(ErrorCode.MemoTagDuplicate, ipcError(ErrorCode.DBWriteFailed, 'Failed to add tag'), () =>
      service.addTag(historyId, tag),
    ),
  )
  handle('memo:removeTag', ({ historyId, tag }) =>
    orRefusal(ErrorCode.MemoTagNotFound, ipcError(ErrorCode.DBWriteFailed, 'Failed to remove tag'), () =>
      service.removeTag(historyId, tag),
    ),
  )
  handle('memo:export', (request) =>
    orRefusal(ErrorCode.MemoExportFailed, ipcError(ErrorCode.MemoExportFailed, 'Failed to export memo'), () => {
      const path = service.exportMarkdown(request)
      // Systems hide the folder that it lies in.
      shell.showItemInFolder(path)
      return path
    }),
  )
}

export function registerUnifiedSearchHandlers(): void {
  handle('unifiedSearch:query', (params) => getUnifiedSearchService().search(validateUnifiedSearchParams(params)), {
    code: ErrorCode.DBQueryFailed,
    message: 'Unified search failed',
    keepsCode: true,
    keepsDetails: true,
  })
}

/** The page learns of one refusal by its code; the cause of any other failure goes to the log alone. */
function orRefusal<Answer>(code: number, otherwise: IPCFailure, operation: () => Answer): Answer | IPCFailure {
  try {
    return operation()
  } catch (thrown) {
    if (thrown instanceof VyraError && thrown.code === code)
      return ipcError(code, thrown.message, undefined, thrown.reason)
    log.warn(`${otherwise.error.message}: ${causeOf(thrown)}`)
    const { message } = otherwise.error
    return ipcError(otherwise.error.code, message, undefined, reasonOf(thrown))
  }
}

async function findAudio({ id, audioLocalPath: path }: HistoryEntry): Promise<HistoryAudioSource | undefined> {
  const size = path ? await sizeOf(path) : undefined
  if (path && size !== undefined) {
    if (size > MAX_LOCAL_AUDIO_BYTES) return { kind: 'remote', url: pathToFileURL(path).href }
    return { kind: 'local', bytes: await readFile(path), mimeType: audioMimeType(path) ?? 'audio/wav' }
  }
  const url = await cloudSyncCredentials.createHistoryAudioUrl(id)
  return url ? { kind: 'remote', url } : undefined
}

async function sizeOf(path: string): Promise<number | undefined> {
  try {
    const file = await stat(path)
    return file.isFile() ? file.size : undefined
  } catch {
    return undefined
  }
}
