import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { KNOWLEDGE_FILE_TYPES } from '../../shared/knowledge/knowledge-state.ts'
import { askForFileToOpen } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

export async function askForDocument(): Promise<string> {
  const t = getPopupTranslator()
  const path = await askForFileToOpen({
    title: t('rag.addDocument'),
    properties: ['openFile'],
    filters: [{ name: t('dialog.filter.documents'), extensions: [...KNOWLEDGE_FILE_TYPES] }],
  })
  if (path) return path
  // The page shows nothing for it.
  const details = { cancelled: true, reason: 'dialog_cancelled' }
  throw new VyraError(ErrorCode.RAGDocumentNotFound, 'File selection cancelled', details)
}
