import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { askForFileToOpen } from '../windows/file-dialogs.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { SUPPORTED_MEDIA_EXTENSIONS } from './file-transcription-service.ts'

export async function askForMediaFile(): Promise<string> {
  const path = await askForFileToOpen({
    properties: ['openFile'],
    filters: [{ name: getPopupTranslator()('dialog.filter.media'), extensions: SUPPORTED_MEDIA_EXTENSIONS }],
  })
  if (!path) throw new VyraError(ErrorCode.FileTranscriptionCancelled, 'File selection cancelled')
  return path
}
