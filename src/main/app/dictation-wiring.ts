import { setTimeout as pause } from 'node:timers/promises'
import { BrowserWindow } from 'electron'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { RecordingTipPresenter } from '../dictation/recording-tip-presenter.ts'
import { createWindowRecordingTipView } from '../dictation/recording-tip-view.ts'
import { persistCompletedZaredSessionSafe } from '../dictation/session-persistence.ts'
import type { ZaredEvents } from '../dictation/zared-events.ts'
import { isZaredSessionClaimed } from '../dictation-templates/voice-text-routing.ts'
import { getFileTranscriptionService } from '../file-transcription/file-transcription-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getKeyBindingService } from '../keys/key-binding-service.ts'
import { onPlainEscape } from '../keys/plain-escape.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { getSoundEffectService } from '../sounds/sound-effect-service.ts'
import { connectDictation } from '../speech/speaker-first.ts'
import { getSTTManager } from '../speech/stt-manager.ts'
import { getLocalSTTService } from '../speech-engine/local-stt-service.ts'
import { tryAcquireGlobalInputHook } from '../system/global-input-hook.ts'
import { getShutdownRegistry } from '../system/shutdown-registry.ts'

/** The pages ask for the new record at once, and would keep the text waiting. */
const INSERTION_MS = 100
/** In a row: an engine that has died once comes back by itself. */
const LASTING_FAILURES = 3

type Failure = ZaredEvents['error'][0]

function tellMainWindow({ error, session, severity }: Failure): void {
  safeSendToRenderer('zared:error', {
    sessionId: session?.id ?? null,
    errorCode: error.code,
    message: causeOf(error),
    reason: error.reason,
    severity: severity ?? 'error',
  })
}

/** Joins dictation to its keys, the recording tip, the sounds and the history. */
export function initZaredMode(): void {
  const dictation = getZaredModeService()
  dictation.connectKeyBindings()
  getKeyBindingService().setHandsFreeSource(() => dictation.isHandsFree)
  connectDictation(() => dictation.isActive)
  const sounds = getSoundEffectService()
  const tip = new RecordingTipPresenter(createWindowRecordingTipView())
  const shutdown = getShutdownRegistry()
  shutdown.register({ name: 'recording-tip', dispose: () => tip.dispose() })
  shutdown.register({ name: 'zared-mode', dispose: () => dictation.dispose() })

  const showFailure = (failure: Failure) => {
    if (failure.severity !== 'warning') sounds.play('error')
    tip.onError(failure.error, failure.severity)
    tellMainWindow(failure)
  }

  dictation.on('phase', ({ phase }) => tip.onPhase(phase))
  dictation.on('audio-level', ({ level }) => tip.onAudioLevel(level))
  dictation.on('partial-transcript', ({ text }) => tip.onPartialTranscript(text))
  dictation.on('insert-failed', ({ text }) => tip.onInsertFailed(text))
  dictation.on('text-inserted', () => tip.onTextInserted())
  getSTTManager().on('service-failing', (error) => tellMainWindow({ error, session: null }))

  shutdown.register({ name: 'zared-escape-hook', dispose: tryAcquireGlobalInputHook() })
  onPlainEscape('dictation', () => dictation.requestEscape())

  dictation.on('pressed-too-early', () => {
    sounds.play('error')
    tip.onPressedTooEarly()
  })
  dictation.on('session-started', () => tip.onSessionStarted())
  dictation.on('listening', () => {
    tip.onListening()
    sounds.play('recording-start')
  })
  dictation.on('session-completed', async (completed) => {
    const { session, finalText, willInsert } = completed
    tip.onSessionCompleted(willInsert)
    sounds.play('recording-stop')
    const kept = persistCompletedZaredSessionSafe((error) => {
      showFailure({ error, session })
      // Neither in the records nor on its way into a window, the text would be gone.
      if (!finalText || willInsert || isZaredSessionClaimed(session.id)) return
      tip.onSessionEnded()
      tip.onInsertFailed(finalText)
    }, completed)
    // A form has taken the text: the tip would wait for an insertion that never comes.
    if (isZaredSessionClaimed(session.id)) tip.onSessionEnded()
    await kept
    if (willInsert) await pause(INSERTION_MS)
    safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
  })
  dictation.on('session-cancelled', ({ session, reason }) => {
    // Its speaker waits for the text, and didn't cancel it.
    if (reason === 'timeout') {
      const error = new VyraError(ErrorCode.STTTranscriptionTimeout, 'The speech engine did not get ready')
      showFailure({ error, session })
      return
    }
    if (reason !== 'too-short') sounds.play('cancel')
    tip.onSessionEnded()
  })
  dictation.on('error', showFailure)
  showOtherFailures((error) => showFailure({ error, session: null }))
}

/** Of captions, meetings and sound files. */
function showOtherFailures(show: (error: VyraError) => void): void {
  // Nothing else tells why the captions that were asked for don't come.
  const captions = getCaptionService()
  let failures = 0
  const countAnew = () => {
    failures = 0
  }
  captions.on('state-changed', countAnew).on('delta', countAnew).on('segment', countAnew)
  captions.on('failure', (error, owner) => {
    failures++
    const isLasting = captions.getState() === 'inactive' || failures === LASTING_FAILURES
    if (owner === 'user' && isLasting) show(error)
  })
  captions.on('system-sound-missing', show)
  captions.on('microphone-lost', show)
  getLocalSTTService().on('model-damaged', (error) => tellMainWindow({ error, session: null }))
  // The file's own page says what went wrong; this brings the offer to download the model.
  const files = getFileTranscriptionService()
  files.on('failure', (error) => {
    if (error.code === ErrorCode.STTModelNotFound) tellMainWindow({ error, session: null })
  })
  files.on('unrecorded', show)
  const meetings = getMeetingModeService()
  meetings.on('sound-lost', show)
  // The page says it too, but whoever has gone to the meeting's own window believes that it is being recorded, or saved.
  for (const failure of ['start-failed', 'error'] as const) {
    meetings.on(failure, (error) => BrowserWindow.getFocusedWindow() || show(error))
  }
}
