import { dialog, type OpenDialogOptions } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { SUPPORTED_MEDIA_EXTENSIONS } from './file-transcription-service.ts'

let isDialogOpen = false

export async function askForMediaFile(): Promise<string> {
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
