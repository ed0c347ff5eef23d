import { ErrorCode, ipcError } from '../../shared/errors.ts'
import { handle, listen } from '../ipc/handle.ts'
import {
  endCaptionOverlayDrag,
  resetCaptionOverlayPosition,
  setCaptionOverlayInteractive,
  startCaptionOverlayDrag,
} from '../windows/caption-overlay.ts'
import { getCaptionService } from './caption-service.ts'
import { answerWithDesktopSound, leaveDisplayRequests } from './desktop-sound.ts'

export function registerCaptionHandlers(): void {
  const failure = { code: ErrorCode.CaptionStartFailed, keepsCode: true }
  handle('caption:start', () => getCaptionService().start(), failure)
  handle(
    'caption:stop',
    async () => {
      const stopped = await getCaptionService().stop('user')
      if (stopped === false) {
        return ipcError(ErrorCode.CaptionAlreadyActive, 'Caption is in use by meeting recording')
      }
    },
    { code: ErrorCode.CaptionStartFailed },
  )
  handle('caption:getState', () => getCaptionService().getState())
  handle('caption:getConfig', () => getCaptionService().getConfig())
  handle('caption:setConfig', (change) => getCaptionService().setConfig(change))

  handle('system-audio:enable-loopback', answerWithDesktopSound)
  handle('system-audio:disable-loopback', leaveDisplayRequests)
  listen('caption:systemAudioData', (audio) => getCaptionService().onSystemAudioData(audio))
  listen('caption:systemAudioFailed', () => getCaptionService().onSystemAudioFailed())

  listen('captionPopup:setInteractive', (interactive) => setCaptionOverlayInteractive(interactive === true))
  listen('captionPopup:dragStart', startCaptionOverlayDrag)
  listen('captionPopup:dragEnd', endCaptionOverlayDrag)
  listen('captionPopup:resetPosition', resetCaptionOverlayPosition)
}
