import { beforeEach, expect, test, vi } from 'vitest'
import { type CaptionTranscript, StreamingCaptionTrack } from './streaming-caption-track.ts'

const TICK_MS = 250
const VOICE = 7

let now: number
let track: StreamingCaptionTrack
/** What the recogniser was given. */
let requests: { seconds: number; partial: boolean }[]
let recognise: (audio: Uint8Array, partial: boolean, signal?: AbortSignal) => Promise<CaptionTranscript>
const events = { onPartial: vi.fn(), onNothing: vi.fn(), onFinal: vi.fn(), onError: vi.fn(), onMissed: vi.fn() }

const lines = () => events.onFinal.mock.calls.map(([text]) => text)
const whole = (text: string): CaptionTranscript => ({ text, segments: [] })

beforeEach(() => {
  now = 100_000
  requests = []
  recognise = async () => whole('hello there')
  vi.clearAllMocks()
  track = new StreamingCaptionTrack({
    transcribe(audio, { partial, signal }) {
      requests.push({ seconds: audio.length / 32_000, partial })
      return recognise(audio, partial, signal)
    },
    isVoiced: (chunk) => chunk[0] === VOICE,
    ...events,
    isWrittenLater: true,
    now: () => now,
  })
})

/** Sound in real chunks, with the ticks of a session beside it. */
async function hear(seconds: number, kind: 'speech' | 'silence') {
  for (let heard = 0; heard < seconds * 1000; heard += TICK_MS) {
    now += TICK_MS
    track.push(new Uint8Array(TICK_MS * 32).fill(kind === 'speech' ? VOICE : 0))
    await track.tick()
  }
}

test('silence is never recognised and never piles up', async () => {
  await hear(60, 'silence')
  expect(requests).toEqual([])
  expect(track.bufferMs).toBe(1500)
})

test('speech shows while it is spoken and is one line after a pause', async () => {
  const texts = ['hello', 'hello their', 'hello there']
  recognise = async (_, partial) => whole(partial ? (texts.shift() ?? 'hello there') : 'Hello there.')
  await hear(3, 'speech')
  await hear(1, 'silence')
  expect(events.onPartial.mock.calls.slice(0, 3)).toEqual([
    ['hello', ''],
    ['hello their', 'hello'],
    ['hello there', 'hello'],
  ])
  expect(lines()).toEqual(['Hello there.'])
  await hear(1, 'speech')
  expect(events.onPartial.mock.lastCall).toEqual(['hello there', ''])
})

test('sound that comes late cuts no word in two, and one that ends has its line', async () => {
  await hear(6, 'speech')
  now += 500
  await track.tick()
  expect(lines()).toEqual([])
  track.push(new Uint8Array(500 * 32).fill(VOICE))
  now += 700
  await track.tick()
  expect(lines()).toEqual(['hello there'])
})

test('what is said while a line is being finished stays for the next', async () => {
  await hear(2, 'speech')
  const answer = Promise.withResolvers<CaptionTranscript>()
  recognise = () => answer.promise
  track.push(new Uint8Array(700 * 32))
  now += 700
  const finishing = track.tick()
  now += 500
  track.push(new Uint8Array(500 * 32).fill(VOICE))
  answer.resolve(whole('First.'))
  await finishing
  expect(track.bufferMs).toBe(500)
  recognise = async () => whole('Second.')
  await hear(1, 'silence')
  expect(lines()).toEqual(['First.', 'Second.'])
})

test('a speaker who goes on is cut at the longest breath, and nothing is heard twice or lost', async () => {
  recognise = async (audio, partial) => whole(partial ? '' : `${audio.length / 32_000} s`)
  await hear(8, 'speech')
  now += 200
  track.push(new Uint8Array(200 * 32))
  await hear(2, 'speech')
  expect(lines()).toEqual(['8.1 s'])
  expect(track.bufferMs).toBe(2100)
})

test('a recogniser that is late gets longer pieces, as long as it can hear at once', async () => {
  const answer = Promise.withResolvers<CaptionTranscript>()
  recognise = () => answer.promise
  track.push(new Uint8Array(12_000 * 32).fill(VOICE))
  const first = track.tick()
  track.push(new Uint8Array(40_000 * 32).fill(VOICE))
  answer.resolve(whole('first'))
  await first
  recognise = async () => whole('next')
  await track.flush()
  const seconds = requests.map((request) => request.seconds)
  expect(seconds.every((length) => length > 5 && length <= 29)).toBe(true)
  expect(seconds.reduce((sum, length) => sum + length)).toBe(52)
  expect(track.bufferMs).toBe(0)
})

test('a preview that takes its time holds up no finished line', async () => {
  recognise = (_, partial, signal) =>
    partial
      ? new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
      : Promise.resolve(whole('Said.'))
  track.push(new Uint8Array(2000 * 32).fill(VOICE))
  const preview = track.tick()
  now += 700
  await track.tick()
  await preview
  expect(lines()).toEqual(['Said.'])
  expect(events.onError).not.toHaveBeenCalled()
})

test('speech waits for a recogniser that fails, longer each time, and is lost only past its limit', async () => {
  recognise = async () => {
    throw new Error('down')
  }
  const began = now
  const failedAt: number[] = []
  events.onError.mockImplementation(() => {
    failedAt.push(now - began)
    throw new Error('a listener that fails')
  })
  await hear(6, 'speech')
  expect(failedAt).toEqual([1000, 2000, 3000, 5000])
  expect(track.consecutiveFailures).toBe(4)
  recognise = async () => whole('All of it.')
  await hear(4, 'silence')
  expect(requests.at(-1)).toMatchObject({ partial: false, seconds: 9 })
  expect(lines()).toEqual(['All of it.'])
  expect(track.consecutiveFailures).toBe(0)

  recognise = async () => {
    throw new Error('down')
  }
  await hear(60, 'speech')
  expect(track.bufferMs).toBeLessThanOrEqual(24_250)
})

test('a line has the time of its words, however late the recogniser finishes the one before', async () => {
  const began = now
  const texts = ['first', 'rest']
  recognise = async () => {
    now += 60_000
    return whole(texts.shift() ?? '')
  }
  track.push(new Uint8Array(12_000 * 32).fill(VOICE))
  await track.tick()
  await track.flush()
  expect(events.onFinal.mock.calls).toEqual([
    ['first', began],
    ['rest', began - 3000],
  ])
})

test('a piece that keeps the recogniser busy for too long is left for later, and the next goes on', async () => {
  vi.useFakeTimers()
  recognise = (_, partial, signal) =>
    partial
      ? Promise.resolve(whole(''))
      : new Promise((_, reject) => signal?.addEventListener('abort', () => reject(new Error('called off'))))
  track.push(new Uint8Array(6000 * 32).fill(VOICE))
  now += 700
  const first = track.tick()
  now += 2000
  track.push(new Uint8Array(2000 * 32).fill(VOICE))
  await vi.advanceTimersByTimeAsync(30_000)
  await first
  vi.useRealTimers()
  expect(events.onMissed.mock.calls).toEqual([[{ fromMsAgo: 8000, toMsAgo: 2000 }]])
  recognise = async () => whole('What is said now.')
  await track.flush()
  expect(lines()).toEqual(['What is said now.'])
})

test('each sentence is a line of its own, with its time', async () => {
  track.push(new Uint8Array(4000 * 32).fill(VOICE))
  recognise = async () => ({
    text: 'You know, I think so. Me too.',
    segments: [
      { text: 'You know,', start: 0.2, end: 1 },
      { text: 'I think so.', start: 1, end: 2 },
      { text: 'Me too.', start: 2.5, end: 3 },
    ],
  })
  await track.flush()
  expect(events.onFinal.mock.calls).toEqual([
    ['You know, I think so.', now - 3800],
    ['Me too.', now - 1500],
  ])
})

test('the end of a session finishes what was said last, unless it is only a crumb', async () => {
  track.push(new Uint8Array(700 * 32).fill(VOICE))
  await track.flush()
  expect(requests).toEqual([])
  track.push(new Uint8Array(200 * 32).fill(VOICE))
  await track.flush()
  expect(lines()).toEqual(['hello there'])

  track.push(new Uint8Array(900 * 32).fill(VOICE))
  const answers = [new Error('the engine died'), whole('last words')]
  recognise = async () => {
    const answer = answers.shift()
    if (!answer || answer instanceof Error) throw answer
    return answer
  }
  await track.flush()
  expect(lines().at(-1)).toBe('last words')
  await track.flush()
  expect(events.onFinal).toHaveBeenCalledTimes(2)
})
