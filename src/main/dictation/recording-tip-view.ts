import { dictationErrorText } from '../../shared/errors/dictation-error.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import {
  hideRecordingTip,
  sendAudioLevelToTip,
  sendPartialTranscriptToTip,
  showRecordingTip,
  showRecordingTipError,
  updateRecordingTipState,
} from '../windows/recording-tip.ts'
import { showResultPopup } from '../windows/result-popup.ts'
import type { RecordingTipView } from './recording-tip-presenter.ts'

export function createWindowRecordingTipView(): RecordingTipView {
  return {
    showPreparing: () => showRecordingTip('preparing'),
    showRecording: () => updateRecordingTipState('recording'),
    hide: hideRecordingTip,
    showThinking: () => updateRecordingTipState('thinking'),
    showDone: () => updateRecordingTipState('done'),
    showError: (error) => showRecordingTipError(dictationErrorText(error, getPopupTranslator())),
    sendAudioLevel: sendAudioLevelToTip,
    sendPartialTranscript: sendPartialTranscriptToTip,
    showResult: showResultPopup,
  }
}
