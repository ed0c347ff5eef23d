import { desktopCapturer, session, systemPreferences } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('CaptionHandlers')

/** From now on a page that asks to capture the display gets the first screen and all that the computer plays. */
export function answerWithDesktopSound(): void {
  session.defaultSession.setDisplayMediaRequestHandler(async (_request, answer) => {
    try {
      const [screen] = await desktopCapturer.getSources({ types: ['screen'] })
      answer(screen ? { video: screen, audio: 'loopback' } : {})
    } catch (thrown) {
      log.warn(`Display media source lookup failed: ${causeOf(thrown)}`)
      answer({})
    }
  })
}

/** A Mac asks at the first look for a screen, and hands over silence or nothing until it is restarted. */
export function isDesktopSoundAllowed(): boolean {
  return process.platform !== 'darwin' || systemPreferences.getMediaAccessStatus('screen') === 'granted'
}

export function leaveDisplayRequests(): void {
  session.defaultSession.setDisplayMediaRequestHandler(null)
}
