import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { ZaredSession } from '../../shared/dictation/session.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { getZaredModeService } from '../dictation/dictation-services.ts'
import { RecordingTipPresenter } from '../dictation/recording-tip-presenter.ts'
import { registerZaredTextSink } from '../dictation-templates/voice-text-routing.ts'
import { getMeetingModeService } from '../meetings/meeting-mode-service.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { getSoundEffectService } from '../sounds/sound-effect-service.ts'
import { initZaredMode } from './dictation-wiring.ts'

vi.mock('../system/global-input-hook.ts', () => ({
  acquireGlobalInputHook: () => () => {},
  tryAcquireGlobalInputHook: () => () => {},
  onGlobalInput: () => () => {},
}))

const dictation = getZaredModeService()
const session = { id: 'one', transcription: 'hello', startedAt: Date.now() } as ZaredSession
const play = vi.spyOn(getSoundEffectService(), 'play')
const endTip = vi.spyOn(RecordingTipPresenter.prototype, 'onSessionEnded')
const offer = vi.spyOn(RecordingTipPresenter.prototype, 'onInsertFailed')
const showError = vi.spyOn(RecordingTipPresenter.prototype, 'onError')

beforeAll(() => {
  initInMemoryConfig()
  initZaredMode()
})
beforeEach(() => void vi.clearAllMocks())

test.each([
  ['too-short', []],
  ['user', [['cancel']]],
] as const)('a dictation cancelled as %s', (reason, sounds) => {
  dictation.emit('session-cancelled', { session, reason })
  expect(play.mock.calls).toEqual(sounds)
  expect(endTip).toHaveBeenCalledOnce()
})

test('who waited in vain for the speech engine is told', () => {
  dictation.emit('session-cancelled', { session, reason: 'timeout' })
  expect(showError.mock.lastCall?.[0]).toMatchObject({ code: ErrorCode.STTTranscriptionTimeout })
  expect(endTip).not.toHaveBeenCalled()
})

test('a warning is silent; a history that cannot be written is heard and shown like any error', async () => {
  dictation.emit('error', { error: new VyraError(ErrorCode.UnknownError, 'note'), session, severity: 'warning' })
  expect(play).not.toHaveBeenCalled()

  // No database is open here.
  dictation.emit('session-completed', { session, finalText: 'hello', audioPath: null, willInsert: false })
  await vi.waitFor(() => expect(play.mock.calls).toEqual([['recording-stop'], ['error']]))
  expect(showError).toHaveBeenLastCalledWith(expect.objectContaining({ code: ErrorCode.DBOpenFailed }), undefined)
  expect(offer).toHaveBeenCalledExactlyOnceWith('hello')
})

test('the tip goes at once when a form takes the text', () => {
  const release = registerZaredTextSink(() => true)
  const completed = { session: { ...session, id: 'two' }, finalText: 'hello', audioPath: null, willInsert: true }
  dictation.emit('session-completed', completed)
  expect(endTip).toHaveBeenCalledOnce()
  release()
})

test('captions that can’t start say why; a meeting tells of its own', () => {
  const error = new VyraError(ErrorCode.AudioCaptureStartFailed, 'No microphone')
  getCaptionService().emit('failure', error, 'meeting')
  expect(showError).not.toHaveBeenCalled()
  getCaptionService().emit('failure', error, 'user')
  expect(showError).toHaveBeenCalledWith(error, undefined)
  // Nobody looks at its page here.
  getMeetingModeService().emit('start-failed', error)
  expect(showError).toHaveBeenCalledTimes(2)
})

test('whoever waits for captions in vain is told once, whatever they get over is not', () => {
  const captions = getCaptionService()
  vi.spyOn(captions, 'getState').mockReturnValue('active')
  const fail = () => captions.emit('failure', new VyraError(ErrorCode.CaptionSTTFailed, 'No answer'), 'user')
  captions.emit('delta', { text: 'words', stable: '', isFinal: false })
  fail()
  fail()
  captions.emit('segment', { id: 'line', text: 'words', timestamp: 1, isFinal: true })
  fail()
  fail()
  expect(showError).not.toHaveBeenCalled()
  fail()
  fail()
  expect(showError).toHaveBeenCalledOnce()
})
