import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { DictationPorts } from './dictation-ports.ts'

const log = getLogger('ZaredModeService')

/** The caption hotkey. Captions, a dictation and a meeting exclude each other. */
export async function toggleCaptions(
  { captions, meetings }: Pick<DictationPorts, 'captions' | 'meetings'>,
  isDictating: boolean,
): Promise<void> {
  try {
    if (['active', 'starting'].includes(captions.getState())) {
      const stopped = await captions.stop('user')
      log.info(
        stopped === false
          ? 'Caption hotkey ignored: caption session is owned by meeting mode'
          : 'Caption stopped via hotkey',
      )
    } else if (isDictating) {
      log.warn('Cannot start caption: dictation session active')
    } else if (meetings.getState() === 'recording') {
      log.warn('Cannot start caption: meeting mode recording active')
    } else {
      await captions.start()
      log.info('Caption started via hotkey')
    }
  } catch (thrown) {
    log.error(`Caption toggle failed: ${causeOf(thrown)}`)
  }
}
