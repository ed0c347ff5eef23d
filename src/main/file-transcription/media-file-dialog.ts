import { SUPPORTED_MEDIA_EXTENSIONS } from '../../shared/constants.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { askForFileToOpen } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'

export async function askForMediaFile(): Promise<string> {
  const t = getPopupTranslator()
  const path = await askForFileToOpen({
    title: t('home.fileTranscription'),
    properties: ['openFile'],
    filters: [{ name: t('dialog.filter.media'), extensions: SUPPORTED_MEDIA_EXTENSIONS }],
  })
  if (!path) throw new VyraError(ErrorCode.FileTranscriptionCancelled, 'File selection cancelled')
  return path
}
