import { ErrorCode, ipcError } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { askWhatToImport } from './dictionary-files.ts'
import { getDictionaryService } from './dictionary-service.ts'

const failure = (code: number, message: string) => ({ code, message, keepsCode: true })
const notFound = (id: string) => ipcError(ErrorCode.DictionaryNotFound, `Dictionary entry not found: ${id}`)

export function registerDictionaryHandlers(): void {
  const service = getDictionaryService()
  handle('dictionary:getAll', (request) => service.list(request), {
    code: ErrorCode.DBQueryFailed,
    message: 'Failed to get dictionary',
  })
  handle('dictionary:search', (request) => service.search(request), {
    code: ErrorCode.DBQueryFailed,
    message: 'Failed to search dictionary',
  })
  handle(
    'dictionary:add',
    (input) => service.add(input),
    failure(ErrorCode.DBWriteFailed, 'Failed to add dictionary entry'),
  )
  handle(
    'dictionary:update',
    (update) => service.update(update) ?? notFound(update.id),
    failure(ErrorCode.DBWriteFailed, 'Failed to update dictionary entry'),
  )
  handle(
    'dictionary:delete',
    ({ id }) => (service.delete(id) ? undefined : notFound(id)),
    failure(ErrorCode.DBWriteFailed, 'Failed to delete dictionary entry'),
  )
  handle(
    'dictionary:import',
    async ({ filePath, format }) => {
      const path = filePath || (await askWhatToImport(format))
      return path ? service.importDictionary({ filePath: path, format }) : { imported: 0, skipped: 0, errors: 0 }
    },
    failure(ErrorCode.DictionaryImportFailed, 'Failed to import dictionary'),
  )
  handle(
    'dictionary:export',
    (request) => service.exportDictionary(request),
    failure(ErrorCode.DictionaryExportFailed, 'Failed to export dictionary'),
  )
}
