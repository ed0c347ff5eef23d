import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { askForFileToOpen } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

let isShowingRagDialog = false

export async function askForDocument(): Promise<string> {
  if (isShowingRagDialog) throw cancelled('File selection dialog already active', 'dialog_active')
  isShowingRagDialog = true
  try {
    const path = await askForFileToOpen({
      properties: ['openFile'],
      filters: [{ name: getPopupTranslator()('dialog.filter.documents'), extensions: ['txt', 'md', 'pdf', 'docx'] }],
    })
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
