import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { existsSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ScreenContext } from '../../shared/dictation/session.ts'
import { matchKeyword } from '../../shared/dictation/zared-command-policy.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { KeyBindingTriggerEvent } from '../keys/binding-trigger.ts'
import type { DictationPorts } from './dictation-ports.ts'
import type { ZaredEvents } from './zared-events.ts'
import { ZaredModeService } from './zared-mode-service.ts'

/** A microphone that speaks whenever a test says so and counts who holds it. */
class FakeMicrophone extends EventEmitter {
  holders = 0
  startDelay = 0
  /** Each byte of the samples: 7 is speech, 0 silence. */
  sound = 7
  async start() {
    if (this.startDelay) await new Promise((resolve) => setTimeout(resolve, this.startDelay))
    this.holders += 1
  }
  async stop() {
    this.holders -= 1
  }
  speak(ms: number) {
    for (let bytes = ms * 32; bytes > 0; bytes -= 1920) {
      this.emit('audio-data', { buffer: new Uint8Array(Math.min(1920, bytes)).fill(this.sound), timestamp: 0 })
    }
  }
}

let microphone: FakeMicrophone
let ports: DictationPorts
let service: ZaredModeService
let events: [name: string, payload: Record<string, unknown>][]

const WATCHED: (keyof ZaredEvents)[] = [
  'session-started',
  'session-completed',
  'session-cancelled',
  'text-inserted',
  'insert-failed',
  'error',
]
const names = () => events.map(([name]) => name)
const payloadOf = (name: string) => events.find(([event]) => event === name)?.[1]

beforeEach(() => {
  vi.useFakeTimers()
  microphone = new FakeMicrophone()
  events = []
  ports = {
    speech: {
      getActiveProvider: () => 'local',
      isEngineMissing: () => false,
      getMissingModel: () => null,
      ensureReady: async () => undefined,
      supportsPartial: () => true,
      transcribePartial: vi.fn(async () => 'so far'),
      transcribe: vi.fn(async () => ({ text: 'hello there' })),
    },
    keys: new EventEmitter(),
    capture: microphone as unknown as DictationPorts['capture'],
    recordings: { save: vi.fn(async (id, pcm) => (pcm?.length ? `/recordings/${id}.wav` : null)) },
    text: {
      sttHint: () => '',
      correctDictionary: (text) => text,
      correctLearned: async (text) => text,
      correct: (text) => text,
      clean: (text) => text,
      matchCommand: () => null,
    },
    language: {
      resolveRoute: () => ({ kind: 'insert-raw', reason: 'none' }),
      isPolishing: (route) => route.kind === 'action' && route.action === 'refine',
      process: vi.fn(async (_route, input) => `<${input}>`),
    },
    screen: {
      isEnabled: () => false,
      windowContext: vi.fn(),
      selectedText: vi.fn(),
      buildPrompt: () => '',
    },
    output: {
      isAutomatic: () => true,
      isSecret: async () => false,
      insert: vi.fn(async () => undefined),
      isClaimed: () => false,
    },
    captions: { getState: () => 'inactive', start: vi.fn(), stop: vi.fn() },
    meetings: { getState: () => 'idle' },
    keepFailedDictation: vi.fn(async () => undefined),
    sttLanguage: () => undefined,
  }
  service = new ZaredModeService(ports)
  for (const name of WATCHED) {
    service.on(name, (payload: unknown) => events.push([name, payload as Record<string, unknown>]))
  }
})

afterEach(() => {
  service.dispose()
  vi.useRealTimers()
})

const settle = () => vi.advanceTimersByTimeAsync(0)

async function press(actionId: string, type: 'pressed' | 'released', more: Partial<KeyBindingTriggerEvent> = {}) {
  service.handleShortcutTrigger({
    actionId,
    type,
    isDoublePress: false,
    holdMode: actionId === 'dictation',
    timestamp: Date.now(),
    durationMs: 0,
    ...more,
  } as KeyBindingTriggerEvent)
  await settle()
}

async function dictate(ms = 1000) {
  await press('dictation', 'pressed')
  microphone.speak(ms)
  await vi.advanceTimersByTimeAsync(ms)
  await press('dictation', 'released')
}

test('it says that it listens once the microphone hears', async () => {
  const onListening = vi.fn()
  service.on('listening', onListening)
  await press('dictation', 'pressed')
  await vi.advanceTimersByTimeAsync(500)
  expect(onListening).not.toHaveBeenCalled()
  microphone.speak(1000)
  expect(onListening).toHaveBeenCalledOnce()
})

test('what two presses began may be ended by two, and another one during the work is too early', async () => {
  const onTooEarly = vi.fn()
  service.on('pressed-too-early', onTooEarly)
  vi.mocked(ports.speech.transcribe).mockReturnValue(new Promise(() => {}))
  await press('hands-free', 'pressed', { isDoublePress: true })
  microphone.speak(1000)
  await vi.advanceTimersByTimeAsync(1000)
  await press('dictation', 'pressed')
  await press('dictation', 'released')
  await press('hands-free', 'pressed', { isDoublePress: true })
  expect(onTooEarly).not.toHaveBeenCalled()
  await press('dictation', 'pressed')
  expect(onTooEarly).toHaveBeenCalledOnce()
})

test('holding the key turns speech into inserted text, with the recording saved first', async () => {
  await dictate()
  expect(names()).toEqual(['session-started', 'session-completed', 'text-inserted'])
  expect(payloadOf('session-completed')).toMatchObject({
    finalText: 'hello there',
    willInsert: true,
    audioPath: expect.stringMatching(/\.wav$/),
  })
  expect(ports.output.insert).toHaveBeenCalledWith('hello there', { isAnswer: false })
  expect(service.getState()).toMatchObject({ recognitionState: 'idle', sessionId: null })
  expect(microphone.holders).toBe(0)
})

test('a spoken command is no part of the text, also where no model can carry it out', async () => {
  vi.mocked(ports.speech.transcribe).mockResolvedValue({ text: 'translate this letter' })
  ports.text.matchCommand = () => ({ instructionId: 'builtin-translate', cleanedText: 'letter' })
  ports.language.resolveRoute = () => ({ kind: 'insert-raw', reason: 'llm-unavailable' })
  await dictate()
  expect(ports.output.insert).toHaveBeenCalledWith('letter', { isAnswer: false })
})

test('a press shorter than 700 ms is an accident; 700 ms is speech', async () => {
  await dictate(699)
  expect(payloadOf('session-cancelled')).toMatchObject({ reason: 'too-short', session: { accidentalPress: true } })
  events.length = 0
  await dictate(700)
  expect(names()).toContain('session-completed')
})

test('a clock that is set back while someone speaks costs no words', async () => {
  await press('dictation', 'pressed')
  microphone.speak(1000)
  await vi.advanceTimersByTimeAsync(1000)
  vi.setSystemTime(Date.now() - 3_600_000)
  await press('dictation', 'released')
  expect(names()).toContain('text-inserted')
})

test('a hundred rapid gestures of every kind leave nothing behind', async () => {
  microphone.startDelay = 30
  const gestures = [
    () => press('dictation', 'pressed'),
    () => press('dictation', 'released'),
    () => press('hands-free', 'pressed', { isDoublePress: true }),
    () => press('command', 'pressed'),
    async () => void service.requestEscape(),
  ]
  for (let index = 0; index < 100; index += 1) {
    await gestures[(index * 7 + Math.floor(index / 3)) % gestures.length]?.()
    microphone.speak(60)
    await vi.advanceTimersByTimeAsync((index * 37) % 110)
    expect(microphone.holders).toBeLessThanOrEqual(1)
  }
  await vi.advanceTimersByTimeAsync(1000)
  service.cancelSession()
  await vi.advanceTimersByTimeAsync(1000)
  expect(microphone.holders).toBe(0)
  expect(service.getState()).toMatchObject({ recognitionState: 'idle', audioState: 'idle' })
  const ended = names().filter((name) => name === 'session-completed' || name === 'session-cancelled')
  expect(ended).toHaveLength(names().filter((name) => name === 'session-started').length)
})

test('Escape while the model works drops its answer', async () => {
  let signal: AbortSignal | undefined
  let answer = (_text: string) => {}
  ports.language.resolveRoute = () => ({ kind: 'action', action: 'refine' })
  ports.language.process = (_route, _input, given) => {
    signal = given
    return new Promise((resolve) => {
      answer = resolve
    })
  }
  await dictate()
  expect(service.requestEscape()).toBe(true)
  await settle()
  expect(signal?.aborted).toBe(true)
  answer('too late')
  await settle()
  expect(names()).toEqual(['session-started', 'session-cancelled'])
  expect(ports.output.insert).not.toHaveBeenCalled()
})

test.each([
  ['the recogniser', () => vi.mocked(ports.speech.transcribe).mockRejectedValue(new Error('engine died')), 110, ''],
  [
    'the model',
    () => {
      ports.language.resolveRoute = () => ({ kind: 'action', action: 'translate' })
      vi.mocked(ports.language.process).mockRejectedValue(new VyraError(ErrorCode.LLMModelNotFound, 'missing'))
    },
    ErrorCode.LLMModelNotFound,
    'hello there',
  ],
])('what was said is kept when %s fails, and nothing is inserted', async (_who, arrange, errorCode, transcription) => {
  arrange()
  await dictate()
  expect(payloadOf('error')).toMatchObject({ error: { code: errorCode } })
  expect(ports.keepFailedDictation).toHaveBeenCalledWith({
    session: expect.objectContaining({ transcription }),
    errorCode,
    audioPath: expect.stringMatching(/\.wav$/),
  })
  expect(ports.output.insert).not.toHaveBeenCalled()
})

test('no model sees what is spoken into a password field', async () => {
  ports.language.resolveRoute = () => ({ kind: 'action', action: 'refine' })
  ports.output.isSecret = async () => true
  await dictate()
  expect(ports.output.insert).toHaveBeenCalledWith('hello there', { isAnswer: false })
  expect(ports.language.process).not.toHaveBeenCalled()
})

test.each([
  ['a better writing', async () => 'Hello there.', 'Hello there.'],
  ['no answer', () => Promise.reject(new VyraError(ErrorCode.LLMProcessingFailed, 'the server died')), 'hello there'],
])('a text that is to be polished, and gets %s', async (_what, answer, inserted) => {
  ports.language.resolveRoute = () => ({ kind: 'action', action: 'refine' })
  ports.screen.isEnabled = () => true
  vi.mocked(ports.screen.windowContext).mockResolvedValue({ appName: 'Mail' } as ScreenContext)
  vi.mocked(ports.language.process).mockImplementation(answer)
  await dictate()
  expect(ports.output.insert).toHaveBeenCalledExactlyOnceWith(inserted, { isAnswer: false })
  expect(vi.mocked(ports.language.process).mock.lastCall?.[1]).toBe('hello there')
  expect(ports.screen.selectedText).not.toHaveBeenCalled()
})

describe('the command key with a text selected', () => {
  const command = async (said: string) => {
    vi.mocked(ports.speech.transcribe).mockResolvedValue({ text: said })
    await press('command', 'pressed', { holdMode: true })
    microphone.speak(1000)
    await vi.advanceTimersByTimeAsync(1000)
    await press('command', 'pressed')
  }
  beforeEach(() => {
    ports.language.resolveRoute = (_action, instructionId) =>
      instructionId ? { kind: 'instruction', instructionId, source: 'override' } : { kind: 'action', action: 'refine' }
    ports.text.matchCommand = (text) => {
      const { matched, cleanedText } = matchKeyword(text, 'translate this', 'prefix')
      return matched ? { instructionId: 'translate', cleanedText } : null
    }
    vi.mocked(ports.screen.selectedText).mockResolvedValue('\n - A long paragraph. \n')
    vi.mocked(ports.language.process).mockResolvedValue('Short.')
  })

  test.each([
    ['Make this shorter.', { kind: 'request', request: 'Make this shorter.' }],
    ['Translate this.', { kind: 'instruction', instructionId: 'translate' }],
    ['Translate this into French.', { kind: 'request', request: 'Translate this into French.' }],
  ])('works on that text: %s', async (said, route) => {
    await command(said)
    const [[asked, input] = []] = vi.mocked(ports.language.process).mock.calls
    expect(asked).toMatchObject(route)
    expect(input).toBe('\n - A long paragraph. \n')
    expect(ports.output.insert).toHaveBeenCalledExactlyOnceWith('\n Short. \n', { isAnswer: true })
  })

  test.each([
    [
      'no model is there',
      () => (ports.language.resolveRoute = () => ({ kind: 'insert-raw', reason: 'llm-unavailable' })),
    ],
    ['the model fails', () => vi.mocked(ports.language.process).mockRejectedValue(new Error('died'))],
    ['the model repeats the order', () => vi.mocked(ports.language.process).mockResolvedValue('make this shorter')],
    ['the selection can’t be read', () => vi.mocked(ports.screen.selectedText).mockRejectedValue(new Error('held'))],
  ])('leaves that text alone when %s', async (_when, arrange) => {
    arrange()
    await command('Make this shorter.')
    expect(payloadOf('error')).toBeDefined()
    expect(ports.output.insert).not.toHaveBeenCalled()
  })
})

test.each([
  ['program quits', 'recording', () => service.dispose()],
  ['program quits', 'thinking', () => service.dispose()],
  ['account changes', 'recording', () => service.interruptSession()],
])('what was said is kept when the %s while %s', async (_what, state, end) => {
  ports.speech.transcribe = () => new Promise(() => {})
  await press('dictation', 'pressed')
  microphone.speak(1000)
  await vi.advanceTimersByTimeAsync(1000)
  if (state === 'thinking') await press('dictation', 'released')
  await end()
  expect(vi.mocked(ports.recordings.save).mock.calls[0]?.[1]).toHaveLength(32_000)
  expect(ports.keepFailedDictation).toHaveBeenCalledOnce()
  expect(ports.output.insert).not.toHaveBeenCalled()
})

test('the recording is written while the recogniser works, and goes when the speaker cancels', async () => {
  const file = join(tmpdir(), `${randomUUID()}.wav`)
  vi.mocked(ports.recordings.save).mockImplementation(async () => {
    writeFileSync(file, 'speech')
    return file
  })
  ports.speech.transcribe = () => new Promise(() => {})
  await dictate()
  expect(existsSync(file)).toBe(true)
  service.cancelSession()
  vi.useRealTimers()
  await vi.waitFor(() => expect(existsSync(file)).toBe(false))
  expect(ports.keepFailedDictation).not.toHaveBeenCalled()
})

test.each([
  ['silence leaves no record', 0, 0],
  ['speech that the recogniser heard no words in is kept', 7, 1],
])('an empty answer is an error: %s', async (_, sound, records) => {
  vi.mocked(ports.speech.transcribe).mockResolvedValue({ text: '  ' })
  microphone.sound = sound
  await dictate()
  expect(payloadOf('error')).toMatchObject({ error: { code: ErrorCode.STTNoAudioData } })
  expect(ports.keepFailedDictation).toHaveBeenCalledTimes(records)
})

test('a microphone that delivers nothing is reported, not taken for a slip of the finger', async () => {
  await dictate(0)
  expect(payloadOf('session-cancelled')).toMatchObject({ reason: 'too-short' })
  await press('dictation', 'pressed')
  await vi.advanceTimersByTimeAsync(1000)
  await press('dictation', 'released')
  expect(payloadOf('error')).toMatchObject({ error: { code: ErrorCode.STTNoAudioData } })
})

test('the recording waits for an engine that is late, but not for ever', async () => {
  let ready = () => {}
  ports.speech.ensureReady = () => new Promise((resolve) => (ready = () => resolve()))
  await dictate()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(names()).toEqual(['session-started'])
  ready()
  await settle()
  expect(names()).toContain('text-inserted')

  events.length = 0
  await dictate()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(payloadOf('session-cancelled')).toMatchObject({ reason: 'timeout' })
  expect(ports.keepFailedDictation).toHaveBeenCalledOnce()
})

test.each([
  [2000, 'session-completed', ErrorCode.AudioCaptureFailed],
  [500, 'error', ErrorCode.AudioCaptureFailed],
  [0, 'error', ErrorCode.AudioCaptureStartFailed],
])('a microphone lost after %i ms of speech ends in "%s" and tells %s', async (ms, ending, code) => {
  await press('dictation', 'pressed')
  microphone.speak(ms)
  await vi.advanceTimersByTimeAsync(ms)
  microphone.holders = 0
  microphone.emit('stopped', { reason: 'device-lost' })
  await settle()
  expect(names()).toContain(ending)
  expect((payloadOf('error')?.error as VyraError | undefined)?.code).toBe(code)
  expect(microphone.holders).toBe(0)
})

test('previews cost the same however long the recording is', async () => {
  await press('dictation', 'pressed')
  microphone.speak(60_000)
  await vi.advanceTimersByTimeAsync(1500)
  expect(vi.mocked(ports.speech.transcribePartial).mock.calls[0]?.[0]).toHaveLength(240_000)
})

test('a failed insertion hands the text over instead of losing it', async () => {
  vi.mocked(ports.output.insert).mockRejectedValue(new Error('window gone'))
  await dictate()
  expect(payloadOf('insert-failed')).toMatchObject({ text: 'hello there' })
})

test('a listener that fails does not cost the dictation', async () => {
  service.prependListener('session-completed', () => {
    throw new Error('broken tip')
  })
  await dictate()
  expect(names()).toContain('text-inserted')
})

test.each([
  ['active', 'recording'],
  ['inactive', 'recording'],
])('whoever asks for captions in a meeting is told that they are its own', async (captions, meeting) => {
  ports.captions = { getState: () => captions, start: vi.fn(), stop: vi.fn(async () => false) }
  ports.meetings.getState = () => meeting
  await press('caption', 'pressed')
  expect(payloadOf('error')).toMatchObject({ error: { reason: { key: 'home.action.captionBlocked' } }, session: null })
  expect(ports.captions.start).not.toHaveBeenCalled()
})

test('captions that are asked for while the last ones stop begin after them', async () => {
  const stopped = Promise.withResolvers<null>()
  ports.captions = { getState: () => 'stopping', start: vi.fn(), stop: () => stopped.promise }
  await press('caption', 'pressed')
  expect(ports.captions.start).not.toHaveBeenCalled()
  stopped.resolve(null)
  await vi.waitFor(() => expect(ports.captions.start).toHaveBeenCalledOnce())
})

test('while captions run, a dictation is refused and no session begins', async () => {
  ports.captions.getState = () => 'starting'
  await press('dictation', 'pressed')
  expect(names()).toEqual(['error'])
  expect(payloadOf('error')).toMatchObject({ error: { code: ErrorCode.CaptionAlreadyActive }, session: null })

  events.length = 0
  ports.meetings.getState = () => 'recording'
  await press('dictation', 'pressed')
  expect(payloadOf('error')).toMatchObject({ error: { code: ErrorCode.MeetingAlreadyRecording }, session: null })
})
