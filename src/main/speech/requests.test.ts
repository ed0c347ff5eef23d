import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { messagesTo, request, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { disposeAudioHandlers, registerAudioHandlers } from '../audio/requests.ts'
import { pcmToWav } from '../audio/wav.ts'
import { setMainWindow } from '../ipc/main-window-reference.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { disposeLocalSTTServiceIfStarted } from '../speech-engine/local-stt-service.ts'
import { registerSTTHandlers } from './requests.ts'

let folder: string
let window: BrowserWindow

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'speech-requests-'))
  const file = join(folder, 'microphone.wav')
  writeFileSync(file, pcmToWav(Buffer.from(new Int16Array(160_000).fill(16_384).buffer)))
  vi.stubEnv('MICROPHONE_WAV', file)
  resetDesktop()
  app.setPath('userData', folder)
  registerAudioHandlers()
  registerSTTHandlers()
})
beforeEach(() => {
  initInMemoryConfig({})
  window = new BrowserWindow()
  setMainWindow(window)
})
afterAll(async () => {
  await disposeAudioHandlers()
  await disposeLocalSTTServiceIfStarted()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const levels = () =>
  messagesTo(window).flatMap(({ channel, values }) =>
    channel === 'audio:testLevel' ? (values as { level: number; done: boolean }[]) : [],
  )
const until = (condition: () => boolean) => vi.waitUntil(condition)

test('the latest microphone test wins, shows the level, and holds the microphone no longer than it runs', async () => {
  const answers = await Promise.all([
    request('audio:testDevice', { durationMs: 50 }),
    request('audio:testDevice', { durationMs: 60_000 }),
  ])
  expect(answers).toMatchObject([{ data: { hasAudio: false } }, { data: { hasAudio: true } }])
  await until(() => levels().some(({ level }) => level > 0))
  expect(levels().at(-1)).toEqual({ level: expect.closeTo(0.8236, 3), done: false })
  await request('audio:testDevice', { durationMs: 50 })
  await until(() => levels().some(({ done }) => done))
  expect(getAudioCaptureService().state).toBe('idle')
})

test('a microphone test beside a recording leaves the recording alone', async () => {
  const capture = getAudioCaptureService()
  await capture.start()
  await request('audio:testDevice', {})
  expect(await request('audio:stopTest')).toEqual({ success: true })
  expect(levels().at(-1)).toEqual({ level: 0, done: true })
  expect(capture.state).toBe('capturing')
  await capture.stop()
  expect(capture.state).toBe('idle')
})

test('a microphone that goes away ends its test as failed', async () => {
  const file = String(process.env.MICROPHONE_WAV)
  renameSync(file, `${file}.unplugged`)
  await request('audio:testDevice', {})
  await until(() => levels().some(({ done }) => done))
  renameSync(`${file}.unplugged`, file)
  expect(levels().at(-1)).toEqual({ level: 0, done: true, hasFailed: true })
})

test('a change of provider is told to the main window with the new status', async () => {
  await request('stt:setProvider', { provider: 'openai' })
  expect(messagesTo(window)).toMatchObject([
    { channel: 'stt:statusChanged', values: [{ status: { engineState: 'ready', activeProvider: 'openai' } }] },
  ])
  expect(await request('stt:testConnection', { provider: 'openai' })).toMatchObject({
    success: true,
    data: { success: false, message: 'API Key를 입력해주세요.' },
  })
})

test('bad requests are refused with a reason', async () => {
  expect(await request('runtime:ensure', { component: 'gone' })).toMatchObject({
    error: { code: ErrorCode.ConfigInvalidValue, message: '알 수 없는 런타임 구성 요소: gone' },
  })
  expect(await request('runtime:ensure', { component: 'ffmpeg' })).toMatchObject({
    error: { code: ErrorCode.ConfigReadFailed, message: expect.stringContaining('feed가 설정되지 않았습니다') },
  })
  expect(await request('audio:setSelectedDevice')).toMatchObject({
    error: { code: ErrorCode.AudioDeviceNotFound, message: expect.stringMatching(/^Failed to set device: /) },
  })
})
