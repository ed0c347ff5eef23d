import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { eq } from 'drizzle-orm'
import { beforeEach, expect, test, vi } from 'vitest'
import { callsOf, messagesTo } from '../../../desktop-stand-in/steering.ts'
import type { CaptionSegment, CaptionSessionSummary } from '../../shared/captions/captions.ts'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import type { CaptionEvents } from '../captions/caption-service.ts'
import { closeCurrent, getDatabase, openForUser, openLocal } from '../data/database.ts'
import { meetingSessions } from '../data/tables.ts'
import { dataFolderPerTest } from '../data/test-folder.ts'
import { getUnifiedSearchService } from '../records/unified-search-service.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { createMainWindow } from '../windows/main-window.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { MeetingModeService } from './meeting-mode-service.ts'
import { getSession } from './meeting-records.ts'
import { MissingWords } from './missing-words.ts'
import { syncStateRecordingLedger as ledger } from './recording/local-recording-ledger.ts'

dataFolderPerTest()

class Captions extends EventEmitter<CaptionEvents> {
  state: 'inactive' | 'active' = 'inactive'
  start = vi.fn(async () => {
    this.state = 'active'
  })
  stop = vi.fn(async (): Promise<CaptionSessionSummary | null> => {
    this.state = 'inactive'
    return null
  })
  unwrittenMs = 0
  bufferedMs = 0
  getState = () => this.state
  say(text: string, id = text): CaptionSegment {
    const segment = { id, text, timestamp: steadyNow(), isFinal: true as const }
    this.emit('segment', segment)
    return segment
  }
}

const microphone = () => ({ onChunk: () => () => {}, start: async () => {}, stop: async () => {} })
let captions: Captions
let meetings: MeetingModeService

beforeEach(() => {
  captions = new Captions()
  meetings = new MeetingModeService({ captions: () => captions, microphone })
  // Transcripts and sound keep to it.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  return async () => {
    await meetings.shutdown()
    vi.useRealTimers()
  }
})

const pass = (milliseconds: number) => void vi.advanceTimersByTime(milliseconds)
const pcm = (value: number) => Buffer.alloc(1920, value)
const hear = (value: number) =>
  getAudioCaptureService().emit('audio-data', { buffer: pcm(value), timestamp: Date.now() })
const hearFor = (milliseconds: number, value: number) => {
  for (let heard = 0; heard < milliseconds; heard += 50) {
    pass(50)
    getAudioCaptureService().emit('audio-data', { buffer: Buffer.alloc(1600, value), timestamp: Date.now() })
  }
}
const soundOf = (path: string) => readFileSync(path).subarray(44)

test('a stopped meeting has its lines, its memos and its sound; two stops are one', async () => {
  // The microphone runs a moment before the captions.
  captions.start.mockImplementationOnce(async () => hearFor(100, 7))
  const { sessionId } = await meetings.startRecording()
  await expect(meetings.startRecording()).rejects.toMatchObject({ code: ErrorCode.MeetingAlreadyRecording })
  captions.say('첫 줄')
  hear(1)
  hear(2)
  meetings.addMemo('메모')
  const flushed = { id: 'late', text: '마지막 줄', timestamp: steadyNow() + 5, isFinal: true as const }
  captions.stop.mockImplementationOnce(async () => {
    captions.state = 'inactive'
    return { segments: [flushed] } as unknown as CaptionSessionSummary
  })
  await Promise.all([meetings.stopRecording(), meetings.stopRecording()])

  expect(getSession(sessionId)).toMatchObject({
    status: 'completed',
    rawTranscript: '[00:00] 첫 줄\n[00:00] 마지막 줄',
    gaps: null,
    memoCount: 1,
  })
  const file = readFileSync(meetingAudioFilePathSync(sessionId))
  expect(file.readUInt32LE(40)).toBe(file.length - 44)
  expect(file.subarray(-3840)).toEqual(Buffer.concat([pcm(1), pcm(2)]))
  expect(callsOf('Notification.show')).toHaveLength(1)
  expect(ledger.isLocal(sessionId)).toBe(false)
  expect(meetings.getStateInfo()).toMatchObject({ state: 'idle', sessionId: null })
})

test('a stop that waits for the last words has stored all that came before', async () => {
  const { sessionId } = await meetings.startRecording()
  captions.say('schon gesagt')
  hear(1)
  const flush = Promise.withResolvers<null>()
  captions.stop.mockReturnValueOnce(flush.promise)
  const stopping = meetings.stopRecording()
  expect(getSession(sessionId).rawTranscript).toBe('[00:00] schon gesagt')
  expect(existsSync(meetingAudioFilePathSync(sessionId))).toBe(true)
  flush.resolve(null)
  await stopping
})

test('what is said while the speech model loads is recorded, and written down afterwards', async () => {
  captions.start.mockImplementationOnce(async () => {
    pass(1000)
    hearFor(9000, 7)
    captions.bufferedMs = 9600
  })
  const { sessionId } = await meetings.startRecording()
  await meetings.stopRecording()
  const sound = soundOf(meetingAudioFilePathSync(sessionId))
  expect([sound.length, sound.indexOf(pcm(7))]).toEqual([10 * 32_000, 32_000])
  expect(getSession(sessionId).gaps).toEqual({ words: [[0, 400]] })
})

test('what is said before the speech model fails to load is kept, to be written down later', async () => {
  captions.start.mockImplementationOnce(async () => {
    hearFor(2000, 7)
    throw new VyraError(ErrorCode.STTModelLoadFailed, 'no model')
  })
  await expect(meetings.startRecording()).rejects.toMatchObject({ code: ErrorCode.STTModelLoadFailed })
  const [meeting] = getDatabase().select().from(meetingSessions).all()
  expect(meeting).toMatchObject({ status: 'completed', gaps: { words: [[0, 2000]] } })
  expect(soundOf(meetingAudioFilePathSync(meeting?.id ?? ''))).toHaveLength(2 * 32_000)
})

test('after a microphone that went away comes back, its sound stands where it was heard', async () => {
  const { sessionId } = await meetings.startRecording()
  hear(1)
  getAudioCaptureService().emit('error', { error: new VyraError(ErrorCode.AudioCaptureFailed, 'gone') })
  pass(300)
  hear(2)
  hear(3)
  await meetings.stopRecording()
  const sound = soundOf(meetingAudioFilePathSync(sessionId))
  expect(sound.indexOf(pcm(2)) - sound.indexOf(pcm(1))).toBe(0.3 * 32_000 - 1920)
  expect(sound.subarray(-3840)).toEqual(Buffer.concat([pcm(2), pcm(3)]))
})

test('after the computer slept, the sound goes on where the transcript does', async () => {
  const { sessionId } = await meetings.startRecording()
  hear(1)
  pass(60_000)
  hear(2)
  hear(3)
  await meetings.stopRecording()
  const sound = soundOf(meetingAudioFilePathSync(sessionId))
  expect((sound.indexOf(pcm(2)) - sound.indexOf(pcm(1))) / 32_000).toBeCloseTo(60, 0)
  expect(sound.subarray(-3840)).toEqual(Buffer.concat([pcm(2), pcm(3)]))
})

test('a start that fails after a stop or a reset leaves the saved meeting and a newer recording alone', async () => {
  let fail = (_: Error) => {}
  captions.start.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)))
  const late = meetings.startRecording()
  const firstId = meetings.getStateInfo().sessionId ?? ''
  await meetings.stopRecording()
  const { sessionId } = await meetings.startRecording()
  fail(new VyraError(ErrorCode.CaptionStartFailed, 'cancelled'))
  await expect(late).rejects.toMatchObject({ code: ErrorCode.MeetingNotRecording })
  expect(getSession(firstId).status).toBe('completed')
  expect(meetings.getStateInfo()).toMatchObject({ state: 'recording', sessionId })
})

test('a failed start is over at once, and says why', async () => {
  const window = createMainWindow()
  captions.start.mockRejectedValueOnce(new VyraError(ErrorCode.STTModelLoadFailed, 'no model'))
  await expect(meetings.startRecording()).rejects.toMatchObject({ code: ErrorCode.STTModelLoadFailed })
  const [row] = getDatabase().select().from(meetingSessions).all()
  expect(row).toMatchObject({ status: 'error', errorMessage: expect.stringContaining('엔진을 시작하지 못했습니다') })
  expect(ledger.isLocal(row?.id ?? '')).toBe(false)
  expect(meetings.isMeetingModeActive()).toBe(false)
  const told = { channel: 'meetingMode:stateChanged', values: [expect.objectContaining({ state: 'idle' })] }
  expect(messagesTo(window)).toContainEqual(told)

  getDatabase().$client.exec('ALTER TABLE meeting_sessions RENAME TO hidden')
  await expect(meetings.startRecording()).rejects.toThrow()
  expect([meetings.getState(), meetings.isMeetingModeActive()]).toEqual(['idle', false])
})

test('a recording without words is a failure only when something failed', async () => {
  const statusAfter = async (end: () => Promise<unknown>, fails = false) => {
    const { sessionId } = await meetings.startRecording()
    if (fails) captions.emit('failure', new VyraError(ErrorCode.CaptionSTTFailed, 'engine gone'), 'meeting')
    await end()
    const { status, errorMessage } = getSession(sessionId)
    return [status, errorMessage]
  }
  const stop = () => meetings.stopRecording()
  expect(await statusAfter(stop)).toEqual(['completed', null])
  expect(await statusAfter(stop, true)).toEqual(['error', 'Transcription failed during recording'])
  expect(await statusAfter(() => meetings.forceReset())).toEqual([
    'error',
    'Recording was interrupted before it was saved',
  ])
})

test.each([
  ['a reset', () => meetings.forceReset()],
  ['the end of the program', () => meetings.shutdown()],
])('%s keeps lines, corrections and sound of the running recording', async (_, end) => {
  const { sessionId } = await meetings.startRecording()
  captions.say('틀린 말', 'a')
  captions.say('맞는 말', 'b')
  hear(7)
  expect(meetings.correctLine(sessionId, 'a', '옳은\n  말')).toBe('ok')
  expect(meetings.getLiveSession()?.segments.map(({ text }) => text)).toEqual(['옳은 말', '맞는 말'])
  // Nobody may have to wait for the recogniser's last words.
  captions.stop.mockImplementationOnce(() => new Promise((resolve) => setTimeout(() => resolve(null), 50)))
  const ended = end()
  expect(getSession(sessionId)).toMatchObject({
    status: 'completed',
    rawTranscript: '[00:00] 틀린 말\n[00:00] 맞는 말',
    editedTranscript: '[00:00] 옳은 말\n[00:00] 맞는 말',
  })
  expect(soundOf(meetingAudioFilePathSync(sessionId)).subarray(-1920)).toEqual(pcm(7))
  await ended
  expect(meetings.getState()).toBe('idle')
})

test('a reset during a stop lets the stop save the recording', async () => {
  const { sessionId } = await meetings.startRecording()
  let flush = () => {}
  captions.stop.mockImplementation(() => new Promise((resolve) => (flush = () => resolve(null))))
  const stopping = meetings.stopRecording()
  captions.stop.mockResolvedValueOnce(null)
  const reset = meetings.forceReset()
  await Promise.resolve()
  captions.say('noch ein Wort')
  flush()
  await Promise.all([stopping, reset])
  expect(getSession(sessionId)).toMatchObject({ status: 'completed', rawTranscript: '[00:00] noch ein Wort' })
  expect(meetings.getState()).toBe('idle')
})

test('sound that could be written outlives a failing disk, and the lines go on', async () => {
  const { sessionId } = await meetings.startRecording()
  const path = meetingAudioFilePathSync(sessionId)
  hear(3)
  captions.say('weiter')
  // What would make the file complete can't be done: its place is taken by a folder.
  mkdirSync(path)
  writeFileSync(`${path}/in the way`, '')
  await meetings.stopRecording()
  expect(getSession(sessionId)).toMatchObject({ status: 'completed', rawTranscript: '[00:00] weiter' })
  expect(soundOf(`${path}.part`).subarray(-1920)).toEqual(pcm(3))
  rmSync(path, { recursive: true })
})

test('a clock that is set meanwhile moves no line, no note and no sound', async () => {
  const { sessionId } = await meetings.startRecording()
  hearFor(1000, 1)
  captions.say('before')
  for (const [hours, text] of [
    [-2, 'later'],
    [60, 'last'],
  ] as const) {
    vi.setSystemTime(Date.now() + hours * 3_600_000)
    hearFor(1000, 1)
    captions.say(text)
    meetings.addMemo(text)
  }
  await meetings.stopRecording()
  expect(getSession(sessionId)).toMatchObject({
    rawTranscript: '[00:01] before\n[00:02] later\n[00:03] last',
    durationMs: 3000,
    memos: [{ timestampMs: 2000 }, { timestampMs: 3000 }],
  })
  expect(soundOf(meetingAudioFilePathSync(sessionId))).toHaveLength(3 * 32_000)
})

test('a meeting lasts until it is stopped, however long its last words take', async () => {
  const { sessionId } = await meetings.startRecording()
  hearFor(2000, 1)
  captions.stop.mockImplementation(async () => {
    pass(30_000)
    return null
  })
  await meetings.stopRecording()
  const { startedAt, endedAt, durationMs } = getSession(sessionId)
  expect([durationMs, Number(endedAt) - startedAt]).toEqual([2000, 2000])
})

test('what a killed program leaves is closed at the next start, and its last words are written from the sound', async () => {
  const { sessionId } = await meetings.startRecording()
  hearFor(2000, 5)
  captions.say('vor dem Apsturz', 'a')
  // A correction is stored with all that was said before it.
  meetings.correctLine(sessionId, 'a', 'vor dem Absturz')
  hearFor(20_000, 6)
  captions.say('nie gespeichert')
  const next = new MeetingModeService({ captions: () => new Captions() })
  getDatabase()
    .insert(meetingSessions)
    .values({ id: 'elsewhere', rawTranscript: '[00:01] so far', startedAt: 1, createdAt: 1, updatedAt: 1 })
    .run()
  expect([next.recoverInterruptedSessions(), next.recoverInterruptedSessions()]).toEqual([1, 0])
  expect(getSession(sessionId)).toMatchObject({
    status: 'completed',
    durationMs: 22_000,
    gaps: { isCutOff: true, words: [[2000, 22_000]] },
  })
  const elsewhere = () => getDatabase().select().from(meetingSessions).where(eq(meetingSessions.id, 'elsewhere')).get()
  expect(elsewhere()?.status).toBe('recording')
  expect(getUnifiedSearchService().search({ query: 'Absturz' }).results).toMatchObject([{ id: sessionId }])
  const sound = readFileSync(meetingAudioFilePathSync(sessionId))
  expect([sound.readUInt32LE(40), sound.length]).toEqual([22 * 32_000, 22 * 32_000 + 44])

  const transcribe = vi.fn(async (piece: Uint8Array) => {
    const text = `${piece.length / 32_000} s`
    return {
      text,
      // A sentence that goes on to the next piece.
      segments: [{ text, start: 1, end: piece.length / 32_000, confidence: 1 }],
      language: 'de',
      duration: 1,
      processingTime: 1,
    }
  })
  const glossary = { correct: (text: string) => ({ text, corrections: [] }) }
  const words = new MissingWords({ isFree: () => true, speech: { recogniser: { transcribe }, glossary } })
  transcribe.mockRejectedValueOnce(new Error('not yet'))
  await expect(words.write()).rejects.toThrow('not yet')
  await words.write()
  expect(getSession(sessionId)).toMatchObject({
    rawTranscript: '[00:02] vor dem Apsturz\n[00:03] 11.25 s\n[00:14] 8.75 s',
    editedTranscript: '[00:02] vor dem Absturz\n[00:03] 11.25 s\n[00:14] 8.75 s',
    gaps: { isCutOff: true },
  })
})

test('the missing words of a meeting that ends while those of another are written follow at once', async () => {
  const record = async () => {
    const { sessionId } = await meetings.startRecording()
    hearFor(3000, 1)
    captions.emit('missed', { fromMsAgo: 3000, toMsAgo: 0 })
    await meetings.stopRecording()
    return sessionId
  }
  const ids: string[] = []
  const transcribe = vi.fn(async () => {
    if (ids.length === 1) ids.push(await record())
    return { text: 'late', segments: [], language: 'en', duration: 3, processingTime: 1 }
  })
  const glossary = { correct: (text: string) => ({ text, corrections: [] }) }
  const isFree = () => meetings.getState() === 'idle'
  const words = new MissingWords({ isFree, speech: { recogniser: { transcribe }, glossary } })
  let written: Promise<void> | undefined
  // The speakers are marked once they are there.
  meetings.once('session-completed', () => {
    written = words.write()
  })
  ids.push(await record())
  await written
  expect(ids.map((id) => getSession(id).gaps)).toEqual([null, null])
})

test('sound that the disk refuses for a while leaves a gap, which the meeting names; the rest is kept', async () => {
  const window = createMainWindow()
  const folder = dirname(meetingAudioFilePathSync(''))
  writeFileSync(folder, 'in the way')
  const { sessionId } = await meetings.startRecording()
  hearFor(3000, 1)
  expect(meetings.getStateInfo().problems).toMatchObject([{ kind: 'disk' }])
  rmSync(folder)
  hearFor(3000, 2)
  expect(messagesTo(window).at(-1)).toMatchObject({ channel: 'meetingMode:stateChanged', values: [{ problems: [] }] })
  await meetings.stopRecording()
  const sound = soundOf(meetingAudioFilePathSync(sessionId))
  expect(sound.length).toBe(6 * 32_000)
  expect([sound.indexOf(pcm(1)), sound.indexOf(pcm(2))]).toEqual([-1, 3 * 32_000])
  expect(getSession(sessionId).gaps).toEqual({ disk: [[0, 3000]] })
})

test('what a hanging recogniser has not written down is noted, and no failure as long as there is sound', async () => {
  const { sessionId } = await meetings.startRecording()
  hearFor(30_000, 1)
  captions.emit('missed', { fromMsAgo: 30_000, toMsAgo: 24_000 })
  captions.stop.mockImplementationOnce(async () => {
    captions.emit('failure', new VyraError(ErrorCode.STTTranscriptionTimeout, 'hangs'), 'meeting')
    captions.emit('missed', { fromMsAgo: 10_000, toMsAgo: 0 })
    return null
  })
  await meetings.stopRecording()
  const gaps = {
    words: [
      [0, 6000],
      [20_000, 30_000],
    ],
  }
  expect(getSession(sessionId)).toMatchObject({ status: 'completed', gaps })
})

test('another account’s database never opens before the lines of a running meeting are stored', async () => {
  const { sessionId } = await meetings.startRecording()
  captions.say('gerade gesagt')
  openForUser('someone')
  closeCurrent()
  openLocal()
  const [row] = getDatabase().select().from(meetingSessions).where(eq(meetingSessions.id, sessionId)).all()
  expect(row?.rawTranscript).toBe('[00:00] gerade gesagt')
})

test('a stopped recording that a full disk refuses is stored as soon as it takes it', async () => {
  const { sessionId } = await meetings.startRecording()
  const text = 'vor dem Stopp '.repeat(10_000).trim()
  captions.say(text)
  const database = getDatabase().$client
  database.pragma(`max_page_count = ${database.pragma('page_count', { simple: true })}`)
  await meetings.stopRecording()
  expect(meetings.getState()).toBe('idle')
  expect(getSession(sessionId).status).not.toBe('completed')
  database.pragma('max_page_count = 1000000')
  await meetings.shutdown()
  expect(getSession(sessionId)).toMatchObject({ status: 'completed', rawTranscript: `[00:00] ${text}` })
})

test('words that come while the program ends follow the corrected lines', async () => {
  const { sessionId } = await meetings.startRecording()
  captions.say('falsch', 'a')
  meetings.correctLine(sessionId, 'a', 'richtig')
  const late = { id: 'late', text: 'zuletzt', timestamp: Date.now(), isFinal: true as const }
  captions.stop.mockResolvedValueOnce({ segments: [late] } as unknown as CaptionSessionSummary)
  await meetings.shutdown()
  expect(getSession(sessionId).editedTranscript).toBe('[00:00] richtig\n[00:00] zuletzt')
})
