import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'

export function registerFileTranscriptionHandlers(): void {
  handle('fileTranscription:getState', () => ({ state: 'idle' as const, jobId: null, progress: null }))
  handle('fileTranscription:cancel', () => undefined)
  refuse(ErrorCode.FileTranscriptionChunkFailed, 'Transcribing files is not available in this version', [
    'fileTranscription:start',
  ])
}
