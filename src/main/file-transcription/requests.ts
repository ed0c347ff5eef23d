import { dialog, type OpenDialogOptions } from 'electron'
import { causeOf, ErrorCode, ipcError, VyraError } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { getLogger } from '../system/logger.ts'
import { getFileTranscriptionService, SUPPORTED_MEDIA_EXTENSIONS } from './file-transcription-service.ts'

const log = getLogger('file-transcription-handlers')
let isDialogOpen = false

export function registerFileTranscriptionHandlers(): void {
  handle(
    'fileTranscription:start',
    async ({ filePath, language }) => {
      const path = filePath || (await askForFile())
      try {
        return await getFileTranscriptionService().startTranscription(path, language)
      } catch (thrown) {
        log.error('File transcription failed:', causeOf(thrown))
        return ipcError(ErrorCode.FileTranscriptionChunkFailed, causeOf(thrown))
      }
    },
    { code: ErrorCode.FileTranscriptionCancelled },
  )
  handle('fileTranscription:cancel', () => getFileTranscriptionService().cancel(), {
    code: ErrorCode.FileTranscriptionCancelled,
  })
  handle('fileTranscription:getState', () => getFileTranscriptionService().getStateInfo())
}

async function askForFile(): Promise<string> {
  if (isDialogOpen) throw new VyraError(ErrorCode.FileTranscriptionCancelled, 'File selection dialog already active')
  isDialogOpen = true
  try {
    const options: OpenDialogOptions = {
      properties: ['openFile'],
      filters: [{ name: 'Audio/Video', extensions: SUPPORTED_MEDIA_EXTENSIONS }],
    }
    const window = getMainWindow()
    const { canceled, filePaths } = await (window
      ? dialog.showOpenDialog(window, options)
      : dialog.showOpenDialog(options))
    const [path] = canceled ? [] : filePaths
    if (!path) throw new VyraError(ErrorCode.FileTranscriptionCancelled, 'File selection cancelled')
    return path
  } finally {
    isDialogOpen = false
  }
}
