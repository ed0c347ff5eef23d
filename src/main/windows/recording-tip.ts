import { WINDOW_SIZE } from '../../shared/constants.ts'
import type { TipState, TipStatePayload } from '../../shared/popups/payloads.ts'
import { getLogger } from '../system/logger.ts'
import { definePopup, placePopupNearCursor } from './popup.ts'
import { getPopupI18nStrings } from './popup-texts.ts'
import { presentPopup } from './popup-window-factory.ts'

const log = getLogger('WindowManager')

const TIP_SIZE = { width: 320, height: 110 }

let lastState: TipStatePayload | undefined
const recordingTip = definePopup(() => ({ name: 'recording-tip', bounds: WINDOW_SIZE.RECORDING_TIP }), {
  onCreated: () => log.info('RecordingTip window created'),
  // A new page would show nothing while the microphone goes on listening.
  onPageGone: () => lastState && recordingTip.send('window:tipStateChanged', lastState),
})

type TipDetails = Partial<Omit<TipStatePayload, '_i18n' | 'state'>>

export function showRecordingTip(state: TipState, details?: TipDetails): void {
  const window = recordingTip.open()
  placePopupNearCursor(window, TIP_SIZE)
  updateRecordingTipState(state, details)
  presentPopup(window, 'screen-saver')
  const loading = window.webContents.isLoading()
  log.debug(`RecordingTip presented: state=${state} visible=${window.isVisible()} loading=${loading}`)
}

/** Neither moves nor shows the tip. */
export function updateRecordingTipState(state: TipState, details?: TipDetails): void {
  const window = recordingTip.peek()
  if (!window) return
  // Until the recording ends, a click on it cancels. Later one is meant for what lies below.
  window.setIgnoreMouseEvents(state !== 'preparing' && state !== 'recording')
  lastState = { state, _i18n: getPopupI18nStrings(), ...details }
  recordingTip.send('window:tipStateChanged', lastState)
}

/** An error that ends a session before recording began has no tip on the screen yet: it brings one up. */
export function showRecordingTipError(errorMessage: string): void {
  const show = recordingTip.isVisible() ? updateRecordingTipState : showRecordingTip
  show('error', { errorMessage })
}

export function hideRecordingTip(): void {
  recordingTip.peek()?.hide()
  // Its page doesn't see that it is hidden, and would go on drawing.
  updateRecordingTipState('idle')
}

export function sendAudioLevelToTip(level: number): void {
  recordingTip.send('zared:audioLevel', { level })
}

export function sendPartialTranscriptToTip(text: string): void {
  recordingTip.send('zared:partialTranscript', { text })
}
