import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, connect, createServer as connectionServer } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { ErrorCode } from '../../shared/errors.ts'
import { ENGINE_HEADERS, engineFetch } from './engine-key.ts'
import type { SupervisorOptions } from './sidecar-supervisor.ts'
import { createTestEngine } from './test-engine.ts'

const SPEECH = Buffer.alloc(32_000, 1)

let engine: ReturnType<typeof createTestEngine>
beforeEach(() => {
  engine = createTestEngine()
})
afterEach(() => engine.remove())

test('the first words load the engine and its model, and later ones use them', async () => {
  const { installModel, service } = engine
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

test('a short recording reaches the engine at once', async () => {
  const { installModel, service } = engine
  installModel('tiny')
  await service.initialize()
  const times: number[] = []
  for (let round = 0; round < 10; round++) {
    const startedAt = performance.now()
    await service.transcribe(SPEECH)
    times.push(performance.now() - startedAt)
  }
  // A busy machine is slow now and then, but a system that waits for more does so each time.
  expect(Math.min(...times)).toBeLessThan(35)
})

test('an engine that dies under a transcription fails that one, and the next waits for the reload', async () => {
  const { installModel, script, service } = engine
  installModel('tiny')
  await service.initialize()
  script({ text: 'after the crash', faults: [{ path: '/transcribe', kind: 'crash' }] })
  await expect(service.transcribe(SPEECH)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'after the crash' })
})

async function watchSpawned(options: Partial<SupervisorOptions>): Promise<ChildProcess[]> {
  await engine.remove()
  const spawned: ChildProcess[] = []
  engine = createTestEngine({
    ...options,
    spawnProcess: ((...values: Parameters<typeof spawn>) => {
      const child = spawn(...values)
      spawned.push(child)
      return child
    }) as typeof spawn,
  })
  return spawned
}

test('an engine that stops while it starts is asked once more, then replaced', async () => {
  const spawned = await watchSpawned({ healthTimeoutMs: 1500 })
  const { supervisor } = engine
  const first = supervisor.ready()
  await vi.waitUntil(() => spawned[0]?.kill('SIGSTOP'))
  await expect(first).rejects.toMatchObject({ code: ErrorCode.STTSidecarCommunicationFailed })
  await expect(supervisor.ready()).rejects.toMatchObject({ code: ErrorCode.STTSidecarCommunicationFailed })
  expect(await supervisor.ready()).toBe(supervisor.baseUrl)
  expect(spawned.map(({ signalCode }) => signalCode)).toEqual(['SIGKILL', null])
})

test('an engine that is stopped, not ended, is replaced', async () => {
  const spawned = await watchSpawned({ pulseIntervalMs: 100 })
  const { installModel, service } = engine
  installModel('tiny')
  await service.initialize()
  spawned[0]?.kill('SIGSTOP')
  await expect(service.transcribe(SPEECH)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'hello' })
  expect(spawned.map(({ signalCode }) => signalCode)).toEqual(['SIGKILL', null])
})

test('whoever takes the port before the engine does hears nothing', async () => {
  await engine.remove()
  const stranger = createServer((_, reply) => reply.end('{"status":"ok"}')).listen(0, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const asked = vi.fn()
  stranger.on('request', asked)
  const { port } = stranger.address() as AddressInfo
  engine = createTestEngine({ findFreePort: async () => port })
  await expect(engine.supervisor.ready()).rejects.toMatchObject({ code: ErrorCode.STTSidecarSpawnFailed })
  expect(asked).not.toHaveBeenCalled()
})

test('whoever has the port after the engine hears nothing either, not even by asking the real one', async () => {
  const { port } = new URL(await engine.service.ensureSidecar())
  const heard: string[] = []
  const stranger = connectionServer((caller) => {
    const real = connect(Number(port), '127.0.0.1')
    caller.on('data', (piece) => heard.push(String(piece))).pipe(real)
    real.pipe(caller)
    for (const end of [caller, real]) end.on('error', () => {})
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await once(stranger, 'listening')
  const taken = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`
  await expect(engineFetch(`${taken}/uia/edit`, { method: 'POST', body: 'secret' })).rejects.toThrow()
  expect(heard.join('')).toMatch(/^GET \/proof /)
  expect(heard.join('')).not.toMatch(new RegExp(`secret|${ENGINE_HEADERS['X-Engine-Key']}`))
})

test('a model whose engine ends while it loads is there after the restart', async () => {
  engine.installModel('tiny')
  engine.script({ text: 'hello', faults: [{ path: '/load', kind: 'crash' }] })
  await engine.service.initialize()
  expect(await engine.service.transcribe(SPEECH)).toMatchObject({ text: 'hello' })
})

test('an engine that keeps crashing is given up, says so, and can be started again', async () => {
  const { installModel, script, service, supervisor } = engine
  const gaveUp = vi.fn()
  const crashes: number[] = []
  service.on('error', ({ error }) => gaveUp((error as { code: number }).code))
  supervisor.on('crashed', ({ delayMs }) => crashes.push(delayMs))
  await service.ensureSidecar()
  script({ faults: [{ path: '/download/cancel', kind: 'crash', stays: true }] })
  for (const next of ['healthy', 'healthy', 'healthy', 'gave-up'] as const) {
    const reached = once(supervisor, next)
    await fetch(`${service.sidecarBaseUrl}/download/cancel`, { headers: ENGINE_HEADERS }).catch(() => {})
    await reached
  }
  expect(gaveUp.mock.calls).toEqual([[ErrorCode.STTSidecarCrashed]])
  expect(crashes).toEqual([100, 200, 300])
  expect([supervisor.state, service.getStatus().engineState]).toEqual(['stopped', 'error'])
  installModel('tiny')
  script({ text: 'again' })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'again' })
})

test('a model in use is never unloaded, even when one of two transcriptions has ended', async () => {
  const { goOn, hold, installModel, service } = engine
  installModel('tiny')
  await service.initialize()
  let slow: unknown
  await hold('/transcribe', { text: 'slow' }, () => {
    slow = service.transcribe(SPEECH)
  })
  await service.transcribe(SPEECH)
  await service.releasePrimaryModel()
  expect(service.state).toBe('transcribing')
  goOn()
  expect(await slow).toMatchObject({ text: 'slow' })
  await service.releasePrimaryModel()
  expect(service.getStatus()).toMatchObject({ engineState: 'not-installed', activeModel: null })
  expect(await service.transcribe(SPEECH)).toMatchObject({ text: 'slow' })
})

test('captions bring their own model, again when the engine has lost it', async () => {
  const { installModel, script, service } = engine
  installModel('tiny')
  installModel('base')
  await service.initialize()
  await service.ensureAuxModel('base')
  await fetch(`${service.sidecarBaseUrl}/unload`, { method: 'POST', headers: ENGINE_HEADERS, body: '{"slot":"aux"}' })
  expect(await service.transcribe(SPEECH, { modelId: 'base' })).toMatchObject({ text: 'hello' })
  script({ faults: [{ path: '/transcribe', kind: 'refuse', status: 409, body: 'gone', stays: true }] })
  await expect(service.transcribe(SPEECH, { modelId: 'base' })).rejects.toThrow('전사 실패 (HTTP 409): gone')
})

test('a model that the engine has lost is loaded again for the words that need it', async () => {
  const { folder, installModel, service } = engine
  installModel('tiny')
  await service.initialize()
  const lose = () =>
    fetch(`${service.sidecarBaseUrl}/unload`, { method: 'POST', headers: ENGINE_HEADERS, body: '{"slot":"primary"}' })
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

test('words never start a download that nobody sees', async () => {
  const { folder, installModel, service } = engine
  const missing = { code: ErrorCode.STTModelNotFound }
  await expect(service.initialize()).rejects.toMatchObject(missing)
  await expect(service.transcribe(SPEECH)).rejects.toMatchObject(missing)
  installModel('tiny')
  await service.initialize()
  await expect(service.ensureAuxModel('base')).rejects.toMatchObject(missing)
  expect(readdirSync(join(folder, 'whisper-models'))).toEqual(['tiny'])
})

test('a fallback that may not download fails at once where nothing is installed', async () => {
  await expect(engine.service.transcribe(SPEECH, { requireInstalled: true })).rejects.toMatchObject({
    code: ErrorCode.STTModelNotFound,
  })
})
