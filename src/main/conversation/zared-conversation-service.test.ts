import { EventEmitter } from 'node:events'
import { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { messagesTo, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { AudioCaptureService } from '../audio/audio-capture-service.ts'
import { emitAccountScopeChanged } from '../data/account-scope.ts'
import { setMainWindow } from '../ipc/main-window-reference.ts'
import type { ChatStream } from '../language/types.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { type ConversationDependencies, ZaredConversationService } from './zared-conversation-service.ts'

const FRAME = Buffer.alloc(1920, 1)
const SECOND = 17

/** Counts who holds it; everything else about it is tested where it is. */
class Microphone extends EventEmitter {
  held = 0
  failure: Error | undefined
  acquire = vi.fn(async () => {
    await turn()
    if (this.failure) throw this.failure
    this.held += 1
    return {
      release: async () => {
        this.held -= 1
      },
    }
  })
  hear(frames: number) {
    for (let frame = 0; frame < frames; frame++) this.emit('audio-data', { buffer: FRAME, timestamp: 0 })
  }
}

class Voice extends EventEmitter {
  isAvailable = true
  spoken: string[][] = []
  quiet = Promise.withResolvers<void>()
  speakSentences = vi.fn(async (sentences: readonly string[]) => void this.spoken.push([...sentences]))
  whenQuiet = vi.fn(() => this.quiet.promise)
  stop = vi.fn(() => this.finish())
  finish() {
    this.quiet.resolve()
    this.quiet = Promise.withResolvers()
  }
}

const turn = () => new Promise((resolve) => setImmediate(resolve))

let window: BrowserWindow
let microphone: Microphone
let voice: Voice
let transcribe: ReturnType<typeof vi.fn>
let reply: (signal?: AbortSignal) => ChatStream
let service: ZaredConversationService
let isSeen: boolean
let loseSight: (() => void) | undefined
const sight = {
  isSeen: () => isSeen,
  onceLost: (listener: () => void) => {
    loseSight = listener
    return () => {
      loseSight = undefined
    }
  },
}

async function* pieces(...texts: string[]): ChatStream {
  yield* texts
  return texts.join('')
}

beforeEach(() => {
  resetDesktop()
  initInMemoryConfig({})
  isSeen = true
  window = new BrowserWindow()
  setMainWindow(window)
  microphone = new Microphone()
  voice = new Voice()
  transcribe = vi.fn(async () => ({ text: ' What is that? ' }))
  reply = () => pieces('Hello', '! How', ' are you', '? I am fine', '.')
  service = new ZaredConversationService({
    microphone,
    voice,
    recogniser: { initialize: async () => {}, transcribe },
    models: {
      openChatStream: async (_messages: unknown, { signal }: { signal: AbortSignal }) => ({
        generator: reply(signal),
        backend: 'local',
      }),
    },
    playSound: () => {},
    sight,
  } as unknown as ConversationDependencies)
})
afterEach(() => service.dispose())

const told = (name: string) =>
  messagesTo(window).flatMap(({ channel, values }) => (channel === `zaredConversation:${name}` ? values : []))
const contents = () => service.getHistory().map(({ content }) => content)

test('a spoken question is answered aloud, and the next turn begins when the voice is silent', async () => {
  await service.startSession()
  microphone.hear(SECOND)
  const finished = service.finishListening()
  expect(service.state).toBe('thinking')
  await vi.waitUntil(() => service.state === 'speaking')
  await turn()
  expect([service.state, microphone.held]).toEqual(['speaking', 0])
  expect(voice.spoken).toEqual([['Hello!', 'How are you?', 'I am fine.']])
  voice.finish()
  await finished
  await turn()
  expect([service.state, microphone.held]).toEqual(['listening', 1])
  expect(contents()).toEqual(['What is that?', 'Hello! How are you? I am fine.'])
  expect(told('ttsFinished')).toHaveLength(1)
})

test.each(['listening', 'transcribing', 'answering', 'speaking'])('an end while %s leaves silence', async (moment) => {
  const never = new Promise<never>(() => {})
  if (moment === 'transcribing') transcribe.mockReturnValue(never)
  if (moment === 'answering') {
    reply = async function* (signal) {
      yield 'Never'
      await new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(new Error('aborted'))))
      return ''
    }
  }
  await service.startSession()
  if (moment !== 'listening') {
    microphone.hear(SECOND)
    void service.finishListening()
    await vi.waitUntil(() => service.state === (moment === 'speaking' ? 'speaking' : 'thinking'))
    await turn()
  }
  service.stopSession()
  await turn()
  await turn()
  expect([service.state, microphone.held]).toEqual(['idle', 0])
  expect(voice.stop).toHaveBeenCalled()
  expect([...told('ttsFinished'), ...told('error')]).toEqual([])
})

test('starts and ends in quick succession hold the microphone once', async () => {
  for (let round = 0; round < 5; round++) {
    await service.startSession()
    service.stopSession()
  }
  await service.startSession()
  await turn()
  await turn()
  expect(microphone.held).toBe(1)
})

test('a cancelled transcription never becomes a message', async () => {
  const late = Promise.withResolvers<{ text: string }>()
  transcribe.mockReturnValue(late.promise)
  await service.startSession()
  microphone.hear(SECOND)
  const finished = service.finishListening()
  service.cancelResponse()
  expect(service.state).toBe('listening')
  late.resolve({ text: 'too late' })
  await finished
  expect([service.state, contents()]).toEqual(['listening', []])
})

test.each<[string, number, () => void, string]>([
  ['half a syllable', 2, () => {}, 'No speech detected. Please speak and try again.'],
  [
    'nothing',
    SECOND,
    () => transcribe.mockResolvedValue({ text: ' ' }),
    'No speech detected. Check microphone and try again.',
  ],
  ['a broken engine', SECOND, () => transcribe.mockRejectedValue(new Error('engine gone')), 'engine gone'],
])('%s is reported, and listening goes on', async (_name, frames, prepare, message) => {
  prepare()
  await service.startSession()
  microphone.hear(frames)
  await service.finishListening()
  await turn()
  expect(told('error')).toMatchObject([{ phase: 'stt', message }])
  expect([service.state, microphone.held]).toEqual(['listening', 1])
})

test('a missing or lost microphone is reported once, and tried again', async () => {
  microphone.failure = new Error('no device')
  await service.startSession()
  await turn()
  await turn()
  expect(told('error')).toMatchObject([{ phase: 'stt', message: 'Failed to start microphone' }])
  expect(told('stateChanged').at(-1)).toMatchObject({ state: 'listening', lacksMicrophone: true })
  microphone.failure = undefined
  await service.finishListening()
  await turn()
  expect(microphone.held).toBe(1)
  expect(told('stateChanged').at(-1)).not.toHaveProperty('lacksMicrophone')

  microphone.emit('stopped', { reason: 'device-lost' })
  expect(told('error')).toHaveLength(2)
  await service.finishListening()
  expect(microphone.acquire).toHaveBeenCalledTimes(3)

  microphone.hear(SECOND)
  microphone.emit('stopped', { reason: 'device-lost' })
  expect(service.getSessionInfo()).toMatchObject({ lacksMicrophone: true, hasHeard: true })
  void service.finishListening()
  expect(transcribe).toHaveBeenCalledOnce()
})

test('only the last five minutes are kept', async () => {
  await service.startSession()
  microphone.hear(6000)
  void service.finishListening()
  expect(transcribe.mock.calls[0]?.[0]).toHaveLength(9_600_000)
})

test('one reply at a time, and a failed one leaves the question', async () => {
  reply = () => {
    throw new Error('no model')
  }
  const first = service.sendTextMessage('one')
  await expect(service.sendTextMessage('two')).rejects.toMatchObject({ code: ErrorCode.ConversationLLMFailed })
  await first
  expect(told('error')).toMatchObject([{ phase: 'llm', message: 'no model' }])
  expect([service.state, contents()]).toEqual(['idle', ['one']])
})

test('it listens again also where no voice can read the answer aloud', async () => {
  voice.isAvailable = false
  await service.startSession()
  microphone.hear(SECOND)
  await service.finishListening()
  await turn()
  await turn()
  expect([service.state, microphone.held, voice.spoken]).toEqual(['listening', 1, []])
  expect(contents()).toHaveLength(2)
})

test.each([
  ['typed question', () => service.sendTextMessage('Hello')],
  [
    'spoken one whose window was hidden meanwhile',
    async () => {
      await service.startSession()
      microphone.hear(SECOND)
      isSeen = false
      await service.finishListening()
    },
  ],
])('a %s is answered aloud, and nobody listens afterwards', async (_name, ask) => {
  voice.whenQuiet.mockResolvedValue()
  await ask()
  await turn()
  expect([service.state, service.isActive, microphone.held]).toEqual(['idle', false, 0])
  expect(voice.spoken).toHaveLength(1)
})

test('a text that is refused during a spoken turn leaves the conversation spoken', async () => {
  const rest = Promise.withResolvers<void>()
  reply = async function* () {
    yield 'Hello.'
    await rest.promise
    return 'Hello.'
  }
  await service.startSession()
  microphone.hear(SECOND)
  const finished = service.finishListening()
  await vi.waitUntil(() => told('assistantDelta').length > 0)
  await expect(service.sendTextMessage('too soon')).rejects.toMatchObject({ code: ErrorCode.ConversationLLMFailed })
  rest.resolve()
  await vi.waitUntil(() => service.state === 'speaking')
  await turn()
  voice.finish()
  await finished
  expect(service.state).toBe('listening')
})

test('the next question can be typed while the voice still speaks, and ends it', async () => {
  const first = service.sendTextMessage('First')
  await vi.waitUntil(() => service.state === 'speaking')
  await turn()
  reply = () => pieces('**Second** answer.')
  const second = service.sendTextMessage('Second')
  expect(voice.stop).toHaveBeenCalled()
  await first
  await vi.waitUntil(() => service.state === 'speaking')
  await turn()
  voice.finish()
  await second
  expect(voice.spoken.at(-1)).toEqual(['Second answer.'])
  expect(contents()).toEqual(['First', 'Hello! How are you? I am fine.', 'Second', '**Second** answer.'])
})

test('listening ends with the sight of the window', async () => {
  await service.startSession()
  loseSight?.()
  await turn()
  await turn()
  expect([service.isActive, microphone.held, loseSight]).toEqual([false, 0, undefined])
})

test('ten turns are remembered', async () => {
  voice.isAvailable = false
  reply = () => pieces('Yes')
  for (let turns = 0; turns < 11; turns++) await service.sendTextMessage(`${turns}`)
  expect(contents().filter((content) => content !== 'Yes')).toEqual(['1', '2', '3', '4', '5', '6', '7', '8', '9', '10'])
  expect(service.getHistory()).toHaveLength(20)
})

test('a message is spoken again without a conversation, and a new one interrupts it', async () => {
  await expect(service.replayMessage('')).rejects.toThrow('not found')
  const replay = service.replayMessage({ messageId: 'unknown', text: 'The value is 3.5 percent. Done' })
  expect(voice.spoken).toEqual([['The value is 3.5 percent.', 'Done']])
  expect(service.state).toBe('speaking')
  await service.replayMessage({ text: 'Twice' })
  expect(voice.spoken).toHaveLength(1)
  await turn()
  await service.startSession()
  await replay
  await turn()
  expect([service.state, microphone.held]).toEqual(['listening', 1])
})

test('a session that ends while the recorder starts leaves the real microphone alone', async () => {
  const capture = new AudioCaptureService(() => '/bin/cat')
  const real = new ZaredConversationService({
    microphone: capture,
    voice,
    recogniser: { initialize: async () => {}, transcribe },
    playSound: () => {},
    sight,
  } as unknown as ConversationDependencies)
  await capture.start()
  await real.startSession()
  real.stopSession()
  await turn()
  await turn()
  expect(capture.state).toBe('capturing')
  await capture.stop()
  expect(capture.state).toBe('idle')
  capture.dispose()
})

test('whoever signs in next neither hears nor reads what was said before', async () => {
  const answered = service.sendTextMessage('A secret')
  await vi.waitUntil(() => service.state === 'speaking')
  emitAccountScopeChanged('someone-else')
  await answered
  expect([contents(), service.state, service.isActive]).toEqual([[], 'idle', false])
  expect(told('stateChanged').at(-1)).toMatchObject({ messages: [] })
})
