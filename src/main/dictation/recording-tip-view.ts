import { classifyZaredError, MESSAGE_KEY } from '../../shared/dictation/voice-errors.ts'
import type { Translate } from '../../shared/texts/text-key.ts'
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

export function resolveRecordingTipErrorMessage(
  code: number | undefined,
  fallbackMessage: string,
  t: Translate,
): string {
  const id = classifyZaredError(code)
  return id ? t(MESSAGE_KEY[id]) : fallbackMessage
}

export function createWindowRecordingTipView(): RecordingTipView {
  return {
    showRecording: () => showRecordingTip('recording'),
    hide: hideRecordingTip,
    showThinking: () => updateRecordingTipState('thinking'),
    showDone: () => updateRecordingTipState('done'),
    showError: (message, code) =>
      showRecordingTipError(resolveRecordingTipErrorMessage(code, message, getPopupTranslator())),
    sendAudioLevel: sendAudioLevelToTip,
    sendPartialTranscript: sendPartialTranscriptToTip,
    showResult: showResultPopup,
  }
}
