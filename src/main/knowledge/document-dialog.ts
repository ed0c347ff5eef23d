import { dialog, type OpenDialogOptions } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getMainWindow } from '../ipc/main-window-reference.ts'

const OPTIONS: OpenDialogOptions = {
  properties: ['openFile'],
  filters: [{ name: 'Documents', extensions: ['txt', 'md', 'pdf', 'docx'] }],
}

let isShowingRagDialog = false

export async function askForDocument(): Promise<string> {
  if (isShowingRagDialog) throw cancelled('File selection dialog already active', 'dialog_active')
  isShowingRagDialog = true
  try {
    const window = getMainWindow()
    const { canceled, filePaths } = await (window
      ? dialog.showOpenDialog(window, OPTIONS)
      : dialog.showOpenDialog(OPTIONS))
    const [path] = canceled ? [] : filePaths
    if (!path) throw cancelled('File selection cancelled', 'dialog_cancelled')
    return path
  } finally {
    isShowingRagDialog = false
  }
}

/** The page shows nothing for these. */
function cancelled(message: string, reason: string): VyraError {
  return new VyraError(ErrorCode.RAGDocumentNotFound, message, { cancelled: true, reason })
}
