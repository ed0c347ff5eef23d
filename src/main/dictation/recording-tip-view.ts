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

const READING_MS_PER_LETTER = 40
/** Each says as much as two letters. */
const SYLLABLES = /[\u3040-\u9fff\uac00-\ud7a3]/g

export function createWindowRecordingTipView(): RecordingTipView {
  return {
    showPreparing: () => showRecordingTip('preparing'),
    showRecording: () => updateRecordingTipState('recording'),
    hide: hideRecordingTip,
    showThinking: () => updateRecordingTipState('thinking'),
    showDone: () => updateRecordingTipState('done'),
    showError({ code, reason }, severity) {
      const text = dictationErrorText({ code, reason, severity }, getPopupTranslator())
      showRecordingTipError(text)
      return text.replace(SYLLABLES, '--').length * READING_MS_PER_LETTER
    },
    sendAudioLevel: sendAudioLevelToTip,
    sendPartialTranscript: sendPartialTranscriptToTip,
    showResult: showResultPopup,
  }
}
