import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationPorts } from './dictation-ports.ts'

const log = getLogger('ZaredModeService')

/** The caption hotkey. Captions, a dictation and a meeting exclude each other; answers what nothing else would show. */
export async function toggleCaptions(
  { captions, meetings }: Pick<DictationPorts, 'captions' | 'meetings'>,
  isDictating: boolean,
): Promise<VyraError | undefined> {
  try {
    const state = captions.getState()
    if (state !== 'inactive') {
      if ((await captions.stop('user')) === false) {
        return ownedByMeeting('Caption hotkey ignored: caption session is owned by meeting mode')
      }
      log.info('Caption stopped via hotkey')
    }
    // While the last words of some are awaited, the next ones can be asked for.
    if (state === 'active' || state === 'starting') return
    if (isDictating) {
      log.warn('Cannot start caption: dictation session active')
    } else if (meetings.getState() === 'recording') {
      return ownedByMeeting('Cannot start caption: meeting mode recording active')
    } else {
      await captions.start()
      log.info('Caption started via hotkey')
    }
  } catch (thrown) {
    log.error(`Caption toggle failed: ${causeOf(thrown)}`)
  }
}

function ownedByMeeting(message: string): VyraError {
  log.warn(message)
  return new VyraError(ErrorCode.MeetingAlreadyRecording, message).because('home.action.captionBlocked')
}
