import { causeOf, ErrorCode, errorFrom } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { getFileTranscriptionService } from './file-transcription-service.ts'
import { askForMediaFile } from './media-file-dialog.ts'

const log = getLogger('file-transcription-handlers')

export function registerFileTranscriptionHandlers(): void {
  handle(
    'fileTranscription:start',
    async ({ filePath, language }) => {
      const path = filePath || (await askForMediaFile())
      try {
        return await getFileTranscriptionService().startTranscription(path, language)
      } catch (thrown) {
        log.error('File transcription failed:', causeOf(thrown))
        throw errorFrom(thrown, ErrorCode.FileTranscriptionChunkFailed)
      }
    },
    { code: ErrorCode.FileTranscriptionCancelled, keepsCode: true },
  )
  handle('fileTranscription:cancel', () => getFileTranscriptionService().cancel(), {
    code: ErrorCode.FileTranscriptionCancelled,
  })
  handle('fileTranscription:getState', () => getFileTranscriptionService().getStateInfo())
}
