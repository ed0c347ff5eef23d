import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import type { TranscriptionResult } from '../../shared/speech/types.ts'
import { announceStale, closeCurrent, getDatabase, openForUser } from '../data/database.ts'
import { getHistoryService } from '../records/history-service.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { connectDictation } from '../speech/speaker-first.ts'
import type { ChunkSpeech } from './chunk-transcriber.ts'
import { type FfmpegLocator, FileTranscriptionService } from './file-transcription-service.ts'
import { removeAbandoned } from './transcription-job.ts'

const folder = mkdtempSync(join(tmpdir(), 'file-transcription-'))
vi.stubEnv('TMPDIR', folder)
const file = (name: string, content = '') => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}
/** Sixty-one seconds with pauses at 27 and 50. */
const speech = join(folder, 'talk.MP3')
const SOUND = "sine=duration=61,volume=0:enable='between(t,27,28)+between(t,50,51)'"
const onlyText = { saveToHistory: false }

const transcribe = vi.fn<ChunkSpeech['recogniser']['transcribe']>()
let service: FileTranscriptionService
let states: string[]

beforeAll(() => {
  const comment = ['-metadata', 'comment=Duration: 00:00:25.00']
  spawnSync('ffmpeg', ['-f', 'lavfi', '-i', SOUND, '-v', 'error', ...comment, speech])
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))
beforeEach(() => {
  initInMemoryConfig()
  transcribe.mockReset().mockImplementation(async () => heard('some words'))
  service = serviceWith({ locate: () => 'ffmpeg', provision: async () => 'ffmpeg' })
})

function serviceWith(locator: FfmpegLocator): FileTranscriptionService {
  const created = new FileTranscriptionService(locator, {
    recogniser: { transcribe },
    glossary: { correct: (text) => ({ text, corrections: [] }) },
  })
  states = []
  created.on('state-changed', (state) => states.push(state))
  return created
}

function heard(text: string): TranscriptionResult {
  const segments = text ? [{ text, start: 1, end: 2, confidence: 0.9 }] : []
  return { text, segments, language: 'en', duration: 30, processingTime: 1 }
}
const leftovers = () => readdirSync(folder).filter((name) => name.startsWith('vyra-ft-'))

test('a file becomes one text with times, cut at its pauses, whatever silence or a crashed engine lies between', async () => {
  const lengths: number[] = []
  const [silence, crash] = [ErrorCode.STTNoAudioData, ErrorCode.STTTranscriptionFailed]
  const [first, last] = ['first', 'last'].map((word) => Array.from({ length: 40 }, (_, at) => word + at).join(' '))
  const answers = [first, new VyraError(silence, 'no speech'), new VyraError(crash, 'gone'), last]
  transcribe.mockImplementation(async (pcm) => {
    lengths.push(pcm.length / 32_000)
    const answer = answers[lengths.length - 1] ?? ''
    if (typeof answer !== 'string') throw answer
    return heard(answer)
  })
  const percents: number[] = []
  service.on('progress', ({ percent }) => percents.push(percent))
  let wavStart = ''
  const result = await service.startTranscription(speech, undefined, {
    ...onlyText,
    onConverted: async (wav) => {
      wavStart = readFileSync(wav).toString('latin1', 0, 4)
    },
  })

  expect(result).toMatchObject({ fullText: `${first} ${last}`, fileName: 'talk.MP3' })
  const starts = result.segments.map(({ start }) => Number(start.toFixed(1)))
  expect(starts).toEqual([1, 51.5])
  expect(lengths.map((length) => Number(length.toFixed(1)))).toEqual([27.5, 23, 10.5, 10.5])
  expect(percents).toEqual([45, 83, 100])
  // What was said before, or may be said, leads Whisper astray.
  expect(transcribe.mock.calls.filter(([, options]) => options?.initialPrompt)).toEqual([])
  expect(wavStart).toBe('RIFF')
  expect([states, service.state]).toEqual([['converting', 'transcribing', 'completed'], 'idle'])
  expect(leftovers()).toEqual([])
})

test('whoever dictates does not wait for a file', async () => {
  let isDictating = true
  connectDictation(() => isDictating)
  const done = service.startTranscription(speech, undefined, onlyText)
  await vi.waitFor(() => expect(states).toContain('transcribing'))
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(transcribe).not.toHaveBeenCalled()
  isDictating = false
  await done
  expect(transcribe).toHaveBeenCalled()
})

test('a text that is ready only after a change of account is no record of the new one', async () => {
  app.setPath('userData', folder)
  openForUser('ann')
  await service.startTranscription(speech)
  transcribe.mockImplementation(async () => {
    openForUser('bob')
    return heard('said by Ann')
  })
  await service.startTranscription(speech)
  expect(getHistoryService().getAll().entries).toEqual([])
  openForUser('ann')
  expect(getHistoryService().getAll().entries).toHaveLength(1)
  closeCurrent()
})

test('the text of a file that a full disk keeps out of the records is added once there is room, and its user is told', async () => {
  app.setPath('userData', folder)
  openForUser('eve')
  const { $client } = getDatabase()
  $client.pragma(`max_page_count = ${$client.pragma('page_count', { simple: true })}`)
  const text = Array.from({ length: 200 }, (_, at) => `${at}`.padEnd(1000, 'o')).join(' ')
  transcribe.mockImplementation(async () => heard(text))
  const told = vi.fn()
  await service.on('unrecorded', told).startTranscription(speech)
  expect(told.mock.lastCall?.[0].reason).toEqual({ key: 'error.recordWaits' })
  $client.pragma('max_page_count = 1000000')
  // As every 15 seconds.
  announceStale(getDatabase())
  expect(getHistoryService().getAll().entries).toMatchObject([{ mode: 'file-transcription' }])
  closeCurrent()
})

test('a cancelled job ends at once, leaves nothing, and the next may begin before it has gone', async () => {
  const engine = Promise.withResolvers<TranscriptionResult>()
  transcribe.mockReturnValueOnce(engine.promise)
  const first = service.startTranscription(speech, 'en', onlyText)
  const outcome = expect(first).rejects.toMatchObject({ code: ErrorCode.FileTranscriptionCancelled })
  await vi.waitFor(() => expect(transcribe).toHaveBeenCalled())
  await expect(service.startTranscription(speech)).rejects.toThrow('Transcription already in progress')
  service.cancel()
  expect(service.getStateInfo()).toEqual({ state: 'idle', jobId: null, progress: null })
  const second = service.startTranscription(speech, 'en', onlyText)
  await outcome
  engine.resolve(heard('too late'))
  expect((await second).fullText).toBe('some words some words some words')

  const third = service.startTranscription(speech, 'en', onlyText)
  service.cancel()
  await expect(third).rejects.toThrow('Transcription cancelled')

  service = serviceWith({ locate: () => 'ffmpeg', provision: () => new Promise(() => {}) })
  const downloading = service.startTranscription(speech, 'en', onlyText)
  await vi.waitFor(() => expect(leftovers()).toHaveLength(1))
  service.cancel()
  await expect(downloading).rejects.toThrow('Transcription cancelled')
  expect(leftovers()).toEqual([])
})

test('says what is wrong with a file', async () => {
  const huge = file('huge.wav')
  truncateSync(huge, 2_147_483_649)
  const failures: [path: string, message: string][] = [
    [file('notes.mp3.txt'), 'Unsupported format: .txt'],
    [file('talk'), 'Unsupported format: '],
    [huge, 'File exceeds 2GB limit'],
    [join(folder, 'gone.mp3'), 'ENOENT'],
    [file('broken.mp4', 'no video'), 'ffmpeg exited with code 1: no sound found that can be read'],
  ]
  for (const [path, message] of failures) await expect(service.startTranscription(path)).rejects.toThrow(message)
  expect([states, service.state]).toEqual([['converting', 'error'], 'idle'])
  transcribe.mockRejectedValue(new VyraError(ErrorCode.STTSidecarCrashed, 'The engine is gone'))
  await expect(service.startTranscription(speech)).rejects.toMatchObject({ code: ErrorCode.STTSidecarCrashed })
})

test('no file makes ffmpeg ask others', async () => {
  const asked = vi.fn()
  const stranger = createServer((_, reply) => reply.end(void asked())).listen(0, '127.0.0.1')
  await once(stranger, 'listening')
  const { port } = stranger.address() as AddressInfo
  const list = `#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\nhttp://127.0.0.1:${port}/a.ts\n#EXT-X-ENDLIST\n`
  await expect(service.startTranscription(file('list.mp4', list))).rejects.toThrow('no sound found')
  stranger.close()
  expect(asked).not.toHaveBeenCalled()
})

test('downloads ffmpeg where there is none, and says so when that fails as well', async () => {
  const provision = vi.fn(async () => join(folder, 'no-ffmpeg'))
  service = serviceWith({ locate: () => 'ffmpeg', provision })
  await expect(service.startTranscription(speech)).rejects.toThrow(/^ffmpeg error: .*ENOENT/)
  expect(provision).toHaveBeenCalledOnce()
  expect(existsSync(speech)).toBe(true)
})

test('what a killed run has left goes, and what another one is working on stays', async () => {
  for (const name of ['vyra-ft-old', 'vyra-ft-new']) mkdirSync(join(folder, name))
  utimesSync(join(folder, 'vyra-ft-old'), 0, 0)
  await removeAbandoned()
  expect(leftovers()).toEqual(['vyra-ft-new'])
})
