import { ErrorCode } from '../../shared/errors.ts'
import { handle, listen } from '../ipc/handle.ts'
import { getZaredModeService } from './dictation-services.ts'

export function registerZaredHandlers(): void {
  const service = getZaredModeService()
  const cancelZaredSession = () => service.cancelSession()

  handle(
    'zared:startRecording',
    async (request) => {
      await service.startSession('dictation')
      return { sessionId: service.currentSession?.id ?? request?.sessionId ?? '' }
    },
    { code: ErrorCode.AudioCaptureStartFailed, message: 'Failed to start recording' },
  )
  handle(
    'zared:stopRecording',
    async (request) => {
      const session = service.currentSession
      await service.stopSession()
      return {
        sessionId: request?.sessionId ?? '',
        text: session?.transcription ?? '',
        durationMs: session ? Date.now() - session.startedAt : 0,
      }
    },
    { code: ErrorCode.STTTranscriptionFailed, message: 'Failed to stop recording' },
  )
  handle('zared:cancelRecording', cancelZaredSession)
  listen('zared:cancelRecording', cancelZaredSession)
  handle('zared:getState', () => service.getState())
  handle('zared:setMode', () => undefined)
  handle('zared:getMode', () => service.currentSession?.mode ?? 'dictation')
}
