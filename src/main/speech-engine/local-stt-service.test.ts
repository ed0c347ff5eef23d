import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { EngineScript } from '../../../speech-engine/script.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { ModelDownloadProgress } from '../../shared/speech/types.ts'
import { getRuntimeFileHolders } from '../runtime/runtime-file-holders.ts'
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { getSidecarCommand } from '../system/paths.ts'
import { LocalSTTService } from './local-stt-service.ts'
import { SidecarSupervisor } from './sidecar-supervisor.ts'

const SPEECH = Buffer.alloc(32_000, 1)

let folder: string
let supervisor: SidecarSupervisor
let service: LocalSTTService

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'speech-'))
  app.setPath('userData', folder)
  vi.stubEnv('SPEECH_ENGINE_SCRIPT', join(folder, 'script.json'))
  script({ text: 'hello' })
  initInMemoryConfig({ sttModelId: 'tiny' })
  supervisor = new SidecarSupervisor({ basePort: 19_100, healthIntervalMs: 50, restartBackoffMs: 100 })
  service = new LocalSTTService(supervisor)
})
afterEach(async () => {
  await service.dispose()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

function script(steps: EngineScript): void {
  writeFileSync(join(folder, 'script.json'), JSON.stringify(steps))
}

function installModel(id: string): void {
  mkdirSync(join(folder, 'whisper-models', id), { recursive: true })
  writeFileSync(join(folder, 'whisper-models', id, 'model.bin'), '')
}

test('the first words load the engine and its model, and later ones use them', async () => {
  installModel('tiny')
  const loaded = vi.fn()
  service.on('model-loaded', loaded)
  expect(await service.transcribePartial(SPEECH)).toBe('')
  const results = await Promise.all([service.transcribe(SPEECH), service.transcribe(SPEECH, { language: 'ko' })])
  expect(results).toMatchObject([
    { text: 'hello', language: 'en', duration: 1, segments: [{ text: 'hello', start: 0, end: 1 }] },
    { text: 'hello', language: 'ko' },
  ])
  expect(loaded).toHaveBeenCalledOnce()
  expect(await service.transcribePartial(SPEECH)).toBe('hello')
  expect(service.getStatus()).toMatchObject({ engineState: 'ready', activeModel: 'tiny' })
  await expect(service.transcribe(Buffer.alloc(0))).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
})

test('an engine that dies under a transcription fails that one, and the next waits for the reload', async () => {
  installModel('tiny')
  await service.initialize()
  script({ text: 'after the crash', faults: [{ path: '/transcribe', kind: 'crash' }] })
  await expect(service.transcribe(SPEECH)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'after the crash' })
})

test('an engine that keeps crashing is given up, says so, and can be started again', async () => {
  const gaveUp = vi.fn()
  const crashes: number[] = []
  service.on('error', ({ error }) => gaveUp((error as { code: number }).code))
  supervisor.on('crashed', ({ delayMs }) => crashes.push(delayMs))
  await service.ensureSidecar()
  for (let crash = 0; crash < 4; crash++) {
    await vi.waitUntil(() => supervisor.isHealthy, 10_000)
    script({ faults: [{ path: '/uia/focus', kind: 'crash' }] })
    await fetch(`${service.sidecarBaseUrl}/uia/focus`).catch(() => {})
    await vi.waitUntil(() => !supervisor.isHealthy, 10_000)
  }
  await vi.waitUntil(() => gaveUp.mock.calls.length > 0, 10_000)
  expect(gaveUp.mock.calls).toEqual([[ErrorCode.STTSidecarCrashed]])
  expect(crashes).toEqual([100, 200, 300])
  expect([supervisor.state, service.getStatus().engineState]).toEqual(['stopped', 'error'])
  installModel('tiny')
  script({ text: 'again' })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'again' })
}, 60_000)

test('a model in use is never unloaded, even when one of two transcriptions has ended', async () => {
  installModel('tiny')
  await service.initialize()
  script({ text: 'slow', faults: [{ path: '/transcribe', kind: 'slow', delayMs: 400 }] })
  const slow = service.transcribe(SPEECH)
  await vi.waitUntil(() => service.state === 'transcribing', 10_000)
  await new Promise((resolve) => setTimeout(resolve, 100))
  await service.transcribe(SPEECH)
  await service.releasePrimaryModel()
  expect(service.state).toBe('transcribing')
  expect(await slow).toMatchObject({ text: 'slow' })
  await service.releasePrimaryModel()
  expect(service.getStatus()).toMatchObject({ engineState: 'not-installed', activeModel: null })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'slow' })
})

test('captions bring their own model, again when the engine has lost it', async () => {
  installModel('tiny')
  installModel('base')
  await service.initialize()
  await service.ensureAuxModel('base')
  await fetch(`${service.sidecarBaseUrl}/unload`, { method: 'POST', body: '{"slot":"aux"}' })
  expect(await service.transcribe(SPEECH, { modelId: 'base' })).toMatchObject({ text: 'hello' })
  script({ faults: [{ path: '/transcribe', kind: 'refuse', status: 409, body: 'gone', stays: true }] })
  await expect(service.transcribe(SPEECH, { modelId: 'base' })).rejects.toThrow('전사 실패 (HTTP 409): gone')
})

test('a model that the engine has lost is loaded again for the words that need it', async () => {
  installModel('tiny')
  await service.initialize()
  const lose = () => fetch(`${service.sidecarBaseUrl}/unload`, { method: 'POST', body: '{"slot":"primary"}' })
  await lose()
  const both = await Promise.all([service.transcribe(SPEECH), service.transcribe(SPEECH)])
  expect(both).toMatchObject([{ text: 'hello' }, { text: 'hello' }])
  await lose()
  expect(await service.transcribePartial(SPEECH)).toBe('')
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'hello' })
  rmSync(join(folder, 'whisper-models'), { recursive: true })
  await lose()
  await expect(service.transcribe(SPEECH, { requireInstalled: true })).rejects.toMatchObject({
    code: ErrorCode.STTModelNotFound,
  })
})

test('a reinstallation stops the engine and starts it again, but only after a transcription that runs', async () => {
  await service.dispose()
  installModel('tiny')
  const resolveLaunch = async () => ({ ...getSidecarCommand(), source: 'provisioned' as const })
  supervisor = new SidecarSupervisor({ basePort: 19_100, healthIntervalMs: 50, resolveLaunch })
  service = new LocalSTTService(supervisor)
  await service.initialize()
  const replaceFiles = () => getRuntimeFileHolders().releaseUnder(getRuntimeProvisioner().componentDir('sidecar'))
  script({ text: 'hello', faults: [{ path: '/transcribe', kind: 'slow', delayMs: 300 }] })
  const running = service.transcribe(SPEECH)
  const replacing = replaceFiles()
  expect(await running).toMatchObject({ text: 'hello' })
  await vi.waitUntil(() => !supervisor.isHealthy, 10_000)
  const waiting = service.transcribe(SPEECH)
  const resume = await replacing
  expect([supervisor.state, supervisor.restartCount]).toEqual(['stopped', 0])
  await resume()
  expect(await waiting).toMatchObject({ text: 'hello' })
})

test('a fallback that may not download fails at once where nothing is installed', async () => {
  await expect(service.transcribe(SPEECH, { requireInstalled: true })).rejects.toMatchObject({
    code: ErrorCode.STTModelNotFound,
  })
  expect(supervisor.state).toBe('stopped')
})

test('two models are downloaded one after the other, each reported as itself', async () => {
  script({ downloadMs: 600 })
  const progress: ModelDownloadProgress[] = []
  service.on('download-progress', (event) => progress.push(event))
  await Promise.all([service.downloadModel('tiny'), service.downloadModel('base'), service.downloadModel('tiny')])
  expect(service.getModels().filter((model) => model.downloaded)).toHaveLength(2)
  const order = progress.map(({ modelId }) => modelId)
  expect(order).toEqual([...order].sort().reverse())
  expect(progress.at(-1)).toMatchObject({ modelId: 'base', percent: 100 })

  script({ downloadMs: 60_000 })
  const running = service.downloadModel('small')
  const waiting = service.downloadModel('medium')
  setTimeout(() => service.cancelDownload(), 300)
  const outcomes = await Promise.allSettled([running, waiting])
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason.code)).toEqual([
    ErrorCode.STTModelDownloadCancelled,
    ErrorCode.STTModelDownloadCancelled,
  ])
  const interrupted = service.downloadModel('large-v3')
  setTimeout(() => service.dispose(), 300)
  await expect(interrupted).rejects.toMatchObject({ code: ErrorCode.STTModelDownloadCancelled })
  expect(service.isModelInstalled('large-v3')).toBe(false)
})

test('a model download goes on in the engine that takes the place of one that died', async () => {
  script({ downloadMs: 1_500 })
  const seen = vi.fn()
  service.on('download-progress', seen)
  const download = service.downloadModel('tiny')
  await vi.waitUntil(() => seen.mock.calls.length > 0, 10_000)
  script({ downloadMs: 100, faults: [{ path: '/uia/focus', kind: 'crash' }] })
  await fetch(`${service.sidecarBaseUrl}/uia/focus`).catch(() => {})
  await download
  expect([supervisor.restartCount, service.isModelInstalled('tiny')]).toEqual([1, true])
})

test('a model download is cancelled while the engine still starts', async () => {
  script({ downloadMs: 100 })
  const download = service.downloadModel('tiny')
  setTimeout(() => service.cancelDownload(), 10)
  await expect(download).rejects.toMatchObject({ code: ErrorCode.STTModelDownloadCancelled })
  expect(supervisor.state).toBe('starting')
  await service.downloadModel('base')
  expect([service.isModelInstalled('tiny'), service.isModelInstalled('base')]).toEqual([false, true])
})

test('a cancellation that overtakes the start of its download still ends it', async () => {
  await service.ensureSidecar()
  script({ downloadMs: 60_000, faults: [{ path: '/download', kind: 'slow', delayMs: 300 }] })
  const download = service.downloadModel('tiny')
  setTimeout(() => service.cancelDownload(), 100)
  await expect(download).rejects.toMatchObject({ code: ErrorCode.STTModelDownloadCancelled })
})
