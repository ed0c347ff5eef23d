import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CaptionSegment, CaptionSessionSummary } from '../../shared/captions/captions.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { CaptionPorts } from './caption-ports.ts'
import { CaptionService } from './caption-service.ts'

const LOUD = new Uint8Array(1920).fill(40)
const QUIET = new Uint8Array(1920)

let ports: CaptionPorts
let service: CaptionService
let microphones: { holders: number; hear?: (chunk: Uint8Array) => void }
/** What the main window and the overlay were told. */
let told: [string, unknown][]
let texts: string[]
const transcribe = vi.fn<CaptionPorts['engine']['transcribe']>()
const generate = vi.fn<CaptionPorts['model']['generate']>()

beforeEach(() => {
  vi.useFakeTimers()
  initInMemoryConfig({ sttLanguage: 'auto' })
  microphones = { holders: 0 }
  told = []
  texts = []
  transcribe.mockReset().mockImplementation(async (_, { partial } = {}) => {
    const text = partial ? 'so far' : (texts.shift() ?? '')
    return { text, segments: [], language: 'de', duration: 1, processingTime: 1 }
  })
  generate.mockReset().mockImplementation(async (prompt) => ({ text: `${prompt.split('\n').at(-1)}!` }) as never)
  ports = {
    engine: {
      initialize: vi.fn(async () => undefined),
      ensureAuxModel: vi.fn(async () => undefined),
      releaseAuxModel: vi.fn(async () => undefined),
      transcribe,
    },
    glossary: {
      correct: (text) => ({ text: text.replace('vira', 'Vyra'), corrections: [] }),
      promptSection: () => '',
    },
    model: { isAvailable: () => true, generate },
    microphone: () => ({
      onChunk(listener) {
        microphones.hear = listener
        return () => {
          microphones.hear = undefined
        }
      },
      start: async () => void microphones.holders++,
      stop: async () => void microphones.holders--,
    }),
    overlay: { show: vi.fn(), hide: vi.fn(), send: (channel, payload) => void told.push([channel, payload]) },
    tellMainWindow: (channel, ...payload) => void told.push([`main ${channel}`, payload[0]]),
    play: vi.fn(),
    note: vi.fn(),
    keep: vi.fn(() => 'record'),
  }
  service = new CaptionService(ports)
})
afterEach(() => vi.useRealTimers())

async function hear(milliseconds: number, chunk: Uint8Array) {
  for (let heard = 0; heard < milliseconds; heard += 60) {
    microphones.hear?.(chunk)
    await vi.advanceTimersByTimeAsync(60)
  }
}
async function say(text: string) {
  texts.push(text)
  await hear(1200, LOUD)
  await hear(1200, QUIET)
}
const toldOf = (channel: string) => told.filter(([name]) => name === channel).map(([, payload]) => payload)

test('what is said appears line by line, mended by the model, and is one record afterwards', async () => {
  const saved = vi.fn()
  service.on('session-saved', saved)
  await service.start()
  expect([service.getState(), service.getOwner(), microphones.holders]).toEqual(['active', 'user', 1])
  await say(' first vira ')
  await say('second')
  const summary = (await service.stop('user')) as CaptionSessionSummary

  expect(summary.segments.map(({ text }) => text)).toEqual(['first Vyra!', 'second!'])
  expect(toldOf('main caption:delta')[0]).toEqual({ text: 'so far', stable: '', isFinal: false })
  expect(toldOf('caption:segment')).toHaveLength(2)
  expect(toldOf('caption:segmentUpdated')[1]).toEqual({ id: summary.segments[1]?.id, text: 'second!' })
  expect(generate.mock.calls[1]?.[0]).toBe('[Before it]\nfirst Vyra!\n\n[Caption]\nsecond')
  // Whoever speaks next may do so in another language.
  expect(transcribe.mock.calls.every(([, options]) => options?.language === 'auto')).toBe(true)
  expect(transcribe.mock.lastCall?.[1]).not.toHaveProperty('initialPrompt')
  expect(summary.historyId).toBe('record')
  expect(saved).toHaveBeenCalledWith(summary)
  expect([service.getState(), service.getOwner(), microphones.holders]).toEqual(['inactive', null, 0])
})

test('a noise that looked like words leaves none of them on the screen', async () => {
  await service.start()
  await say('')
  expect(toldOf('caption:delta').at(-1)).toEqual({ text: '', stable: '', isFinal: true })
  expect(await service.stop()).toBeNull()
})

test('what is said while the start is being completed belongs to the captions', async () => {
  const { microphone } = ports
  ports.microphone = () => ({ ...microphone(), start: () => hear(900, LOUD) })
  const started = service.start()
  await vi.advanceTimersByTimeAsync(1000)
  await started
  texts.push('first words')
  expect(await service.stop()).toMatchObject({ segments: [{ text: 'first words' }] })
})

test('a line has the time at which it was said, not the one at which it was recognised', async () => {
  await service.start()
  await hear(3000, QUIET)
  const began = steadyNow()
  transcribe.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 5000))
    return { text: 'slowly recognised', segments: [], language: 'de', duration: 1, processingTime: 1 }
  })
  await hear(2400, LOUD)
  await hear(12_000, QUIET)
  const { segments } = (await service.stop()) as CaptionSessionSummary
  expect(segments.map(({ timestamp }) => timestamp - began)).toEqual([0])
})

test('what was said right before the stop is kept, as it was heard', async () => {
  await service.start()
  texts.push('last words')
  await hear(900, LOUD)
  const summary = (await service.stop()) as CaptionSessionSummary
  expect(summary.segments.map(({ text }) => text)).toEqual(['last words'])
  expect(generate).not.toHaveBeenCalled()
})

test('whoever loses the record of their captions is told', async () => {
  vi.mocked(ports.keep).mockImplementation(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  const told = vi.fn()
  service.on('failure', (error) => told(service.getState(), error.reason?.key))
  await service.start()
  await say('lost words')
  await service.stop()
  await vi.waitFor(() => expect(told.mock.calls).toEqual([['inactive', 'error.diskFull']]))
})

test('a meeting keeps its session to itself, without overlay and record', async () => {
  await service.start({ owner: 'meeting', showOverlay: false, persistHistory: false, audioSource: 'mic' })
  await expect(service.start()).rejects.toMatchObject({ code: ErrorCode.CaptionAlreadyActive })
  expect(await service.stop('user')).toBe(false)
  await say('minutes')
  expect(await service.stop('meeting')).toMatchObject({ historyId: null, segments: [{ text: 'minutes!' }] })
  expect(ports.overlay.show).not.toHaveBeenCalled()
  expect(ports.keep).not.toHaveBeenCalled()
  expect(toldOf('main caption:sessionSaved')).toEqual([])
})

test('a stop while the engine is still loading cancels the start, and a new one is unharmed', async () => {
  const failures = vi.fn()
  service.on('failure', failures)
  const loading = Promise.withResolvers<void>()
  vi.mocked(ports.engine.initialize).mockReturnValueOnce(loading.promise)
  const first = service.start()
  const outcome = expect(first).rejects.toMatchObject({ message: '캡션 시작이 취소되었습니다' })
  expect(await service.stop()).toBeNull()
  await service.start()
  loading.reject(new Error('too late'))
  await outcome
  expect([service.getState(), microphones.holders]).toEqual(['active', 1])
  expect(failures).not.toHaveBeenCalled()
})

test('a start without a microphone leaves nothing behind and says why', async () => {
  const failures = vi.fn()
  service.on('failure', failures)
  initInMemoryConfig({ captionSttModelId: 'tiny' })
  const missing = new VyraError(ErrorCode.AudioCaptureStartFailed, 'No microphone')
  ports.microphone = () => ({
    onChunk: () => () => undefined,
    start: async () => {
      throw missing
    },
    stop: async () => undefined,
  })
  await expect(service.start()).rejects.toBe(missing)
  expect(failures).toHaveBeenCalledWith(missing, 'user')
  expect(ports.overlay.hide).toHaveBeenCalled()
  expect(ports.engine.releaseAuxModel).toHaveBeenCalledOnce()
  expect(service.getState()).toBe('inactive')
})

test('the desktop’s sound has lines of its own beside the microphone’s', async () => {
  await service.start({ audioSource: 'both' })
  expect(toldOf('main caption:startSystemAudio')).toEqual([{}])
  texts.push('from the desktop')
  for (let block = 0; block < 10; block++) {
    service.onSystemAudioData(new Uint8Array(8192).fill(block < 5 ? 40 : 0))
    await vi.advanceTimersByTimeAsync(256)
  }
  await say('from the microphone')
  const { segments } = (await service.stop()) as CaptionSessionSummary
  expect(segments.map(({ text }: CaptionSegment) => text)).toEqual(['from the desktop!', 'from the microphone!'])
  expect(toldOf('main caption:stopSystemAudio')).toEqual([{}])
})

test('a start that was cancelled leaves the desktop’s sound to the next session', async () => {
  const { microphone } = ports
  const slow = Promise.withResolvers<void>()
  ports.microphone = () => ({ ...microphone(), start: () => slow.promise })
  const first = expect(service.start({ audioSource: 'both' })).rejects.toThrow('취소')
  await vi.advanceTimersByTimeAsync(10)
  await service.stop()
  await service.start({ audioSource: 'system' })
  slow.resolve()
  await first
  const asked = told.map(([channel]) => channel).filter((channel) => channel.endsWith('SystemAudio'))
  expect(asked).toEqual(['main caption:stopSystemAudio', 'main caption:startSystemAudio'])
})

test.each([
  ['a stop', 'user', 30_100, () => service.stop('user')],
  ['the reset of a meeting', 'meeting', 3000, () => service.stop()],
  ['a quit', 'user', 2000, () => service.dispose()],
] as const)('%s keeps the lines of %s although the engine hangs', async (_, owner, patienceMs, end) => {
  const lines: string[] = []
  service.on('segment', ({ text }) => lines.push(text))
  await service.start({ owner })
  await say('safe')
  const hung = Promise.withResolvers<never>()
  transcribe.mockReturnValue(hung.promise)
  await hear(900, LOUD)
  const ended = end()
  await vi.advanceTimersByTimeAsync(patienceMs)
  await ended
  expect([service.getState(), lines]).toEqual(['inactive', ['safe']])
  const failures = vi.fn()
  service.on('failure', failures)
  transcribe.mockClear()
  hung.reject(new Error('much later'))
  await vi.advanceTimersByTimeAsync(100)
  expect(transcribe).not.toHaveBeenCalled()
  expect(failures).not.toHaveBeenCalled()
  expect(vi.mocked(ports.keep).mock.calls[0]?.[1].text).toBe('safe!')
})

test('after the quit no captions start any more', async () => {
  await service.dispose()
  await expect(service.start()).rejects.toThrow('CaptionService가 이미 dispose되었습니다')
})
