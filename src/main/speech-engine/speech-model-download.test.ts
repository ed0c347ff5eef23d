import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode } from '../../shared/errors.ts'
import type { ModelDownloadProgress } from '../../shared/speech/types.ts'
import { ENGINE_HEADERS } from './engine-key.ts'
import { createTestEngine } from './test-engine.ts'

let engine: ReturnType<typeof createTestEngine>
beforeEach(() => {
  engine = createTestEngine()
})
afterEach(() => engine.remove())

test('two models are downloaded one after the other, each reported as itself', async () => {
  const { script, service } = engine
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
  const { script, service, supervisor } = engine
  script({ downloadMs: 60_000 })
  const seen = vi.fn()
  service.on('download-progress', seen)
  const download = service.downloadModel('tiny')
  await vi.waitUntil(() => seen.mock.calls.length > 0)
  script({ downloadMs: 100, faults: [{ path: '/download/cancel', kind: 'crash' }] })
  await fetch(`${service.sidecarBaseUrl}/download/cancel`, { headers: ENGINE_HEADERS }).catch(() => {})
  await download
  expect([supervisor.restartCount, service.isModelInstalled('tiny')]).toEqual([1, true])
})

test('a model download is cancelled while the engine still starts', async () => {
  const { script, service, supervisor } = engine
  script({ downloadMs: 100 })
  const download = service.downloadModel('tiny')
  await vi.waitUntil(() => supervisor.state === 'starting', { interval: 1 })
  void service.cancelDownload()
  await expect(download).rejects.toMatchObject({ code: ErrorCode.STTModelDownloadCancelled })
  expect(supervisor.state).toBe('starting')
  await service.downloadModel('base')
  expect([service.isModelInstalled('tiny'), service.isModelInstalled('base')]).toEqual([false, true])
})

test('a cancellation that overtakes the start of its download still ends it', async () => {
  const { goOn, hold, service } = engine
  await service.ensureSidecar()
  let download: unknown
  await hold('/download', { downloadMs: 60_000 }, () => {
    download = service.downloadModel('tiny')
  })
  await service.cancelDownload()
  goOn()
  await expect(download).rejects.toMatchObject({ code: ErrorCode.STTModelDownloadCancelled })
})

test('a model for which the disk has no space fails for that reason', async () => {
  const { script, service } = engine
  const body = JSON.stringify({ status: 'error', message: 'ENOSPC: no space left on device, write' })
  script({ downloadMs: 60_000, faults: [{ path: '/download/status', kind: 'refuse', status: 200, body }] })
  await expect(service.downloadModel('tiny')).rejects.toMatchObject({ reason: { key: 'error.diskFull' } })
})
