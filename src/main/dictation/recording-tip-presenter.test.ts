import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { VyraError } from '../../shared/errors.ts'
import { RecordingTipPresenter, type RecordingTipView } from './recording-tip-presenter.ts'

let tip: RecordingTipPresenter
/** What the user sees change, with the time since the start. */
let seen: string[]
beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  seen = []
  const see = (name: string) => () => void seen.push(`${Date.now()} ${name}`)
  const view: RecordingTipView = {
    showPreparing: see('preparing'),
    showRecording: see('recording'),
    hide: see('hidden'),
    showThinking: see('thinking'),
    showDone: see('done'),
    showError: see('error'),
    sendAudioLevel: see('level'),
    sendPartialTranscript: see('partial'),
    showResult: see('result'),
  }
  tip = new RecordingTipPresenter(view)
})
afterEach(() => vi.useRealTimers())

type Step = number | ((presenter: RecordingTipPresenter) => void)
const fail: Step = (presenter) => presenter.onError(new VyraError(1, 'broken'), undefined)
const insertable: Step = (presenter) => presenter.onSessionCompleted(true)

test.each<[string, Step[], string[]]>([
  [
    'an inserted dictation says so and goes',
    [
      (p) => p.onPhase('recording'),
      200,
      (p) => p.onListening(),
      300,
      (p) => p.onPhase('thinking'),
      insertable,
      100,
      (p) => p.onTextInserted(),
    ],
    ['0 preparing', '200 recording', '500 thinking', '600 done', '1300 hidden'],
  ],
  ['without insertion it goes at once', [(p) => p.onSessionCompleted(false), (p) => p.onTextInserted()], ['0 hidden']],
  [
    'a failed insertion offers the text instead',
    [insertable, 100, (p) => p.onInsertFailed('text')],
    ['100 hidden', '100 result'],
  ],
  [
    'an insertion that never reports back is not waited for',
    [insertable, 6000, (p) => p.onTextInserted(), (p) => p.onInsertFailed('text')],
    ['5000 hidden', '6000 result'],
  ],
  [
    'a key pressed too early says so, and the work goes on',
    [(p) => p.onPhase('thinking'), 100, (p) => p.onPressedTooEarly(), 4000, insertable, (p) => p.onTextInserted()],
    ['0 thinking', '100 error', '3100 thinking', '4100 done', '4800 hidden'],
  ],
  ['an error stays to be read, each from its own start', [fail, 2000, fail], ['0 error', '2000 error', '5000 hidden']],
  [
    'a record that could not be kept is told although the text goes in',
    [insertable, fail, 300, (p) => p.onTextInserted()],
    ['0 error', '3000 hidden'],
  ],
  [
    'an old error does not hide the next recording',
    [fail, 1000, (p) => p.onSessionStarted(), (p) => p.onPhase('recording')],
    ['0 error', '1000 preparing'],
  ],
  ['a warning changes nothing', [(p) => p.onError(new VyraError(300, 'no model'), 'warning')], []],
  ['nothing comes after the end of the program', [fail, (p) => p.dispose()], ['0 error']],
])('%s', (_what, steps, expected) => {
  for (const step of steps) {
    if (typeof step === 'number') vi.advanceTimersByTime(step)
    else step(tip)
  }
  vi.advanceTimersByTime(20_000)
  expect(seen).toEqual(expected)
})
