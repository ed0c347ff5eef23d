import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { KNOWLEDGE_FILE_TYPES } from '../../shared/knowledge/knowledge-state.ts'
import { askForFileToOpen, isFileDialogOpen } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

export async function askForDocument(): Promise<string> {
  if (isFileDialogOpen()) throw noneChosen('File selection dialog already active', 'dialog_active')
  const t = getPopupTranslator()
  const path = await askForFileToOpen({
    title: t('rag.addDocument'),
    properties: ['openFile'],
    filters: [{ name: t('dialog.filter.documents'), extensions: [...KNOWLEDGE_FILE_TYPES] }],
  })
  if (path) return path
  throw noneChosen('File selection cancelled', 'dialog_cancelled')
}

/** The page shows nothing for it. */
const noneChosen = (message: string, reason: string) =>
  new VyraError(ErrorCode.RAGDocumentNotFound, message, { cancelled: true, reason })
