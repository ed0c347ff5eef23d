import { beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import type { LocalSTTService } from '../speech-engine/local-stt-service.ts'
import type { STTDriver } from './drivers/driver.ts'
import { STTManager } from './stt-manager.ts'

const PCM = Buffer.alloc(2)
const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))
const QUOTA = new VyraError(ErrorCode.QuotaExceeded, 'slow down')

const local = {
  transcribe: vi.fn(),
  releasePrimaryModel: vi.fn(async () => {}),
  getStatus: () => ({ engineState: 'not-installed', activeModel: null }),
  getModels: () => [{ id: 'tiny', downloaded: false }],
}
const cloud = { id: 'openai', name: 'cloud', transcribe: vi.fn(), testConnection: vi.fn() }
let manager: STTManager

beforeEach(() => {
  vi.resetAllMocks()
  initInMemoryConfig({ sttProvider: 'openai' })
  manager = new STTManager(local as unknown as LocalSTTService, [cloud satisfies STTDriver])
  local.transcribe.mockResolvedValue('local')
})

test.each<[string, unknown, boolean, 'local' | 'cloud failure']>([
  ['a used-up quota', QUOTA, true, 'local'],
  ['a crash', new TypeError('x'), true, 'local'],
  ['a used-up quota, without a fallback', QUOTA, false, 'cloud failure'],
  ['silence', new VyraError(ErrorCode.STTNoAudioData, ''), true, 'cloud failure'],
  ['a cancellation', new VyraError(ErrorCode.STTTranscriptionCancelled, ''), true, 'cloud failure'],
])('%s of the cloud ends with the right answer', async (_, failure, mayFallBack, outcome) => {
  configSet('sttFallbackToLocal', mayFallBack)
  cloud.transcribe.mockRejectedValue(failure)
  const answer = manager.transcribe(PCM, { language: 'ko' })
  if (outcome === 'local') {
    expect(await answer).toBe('local')
    expect(local.transcribe).toHaveBeenCalledWith(PCM, { language: 'ko', requireInstalled: true })
  } else {
    await expect(answer).rejects.toBe(failure)
    expect(local.transcribe).not.toHaveBeenCalled()
  }
})

test('the cloud’s failure is told when the local engine fails or hangs as well', async () => {
  cloud.transcribe.mockRejectedValue(QUOTA)
  local.transcribe.mockRejectedValue(new Error('no model'))
  await expect(manager.transcribe(PCM)).rejects.toBe(QUOTA)
  vi.useFakeTimers()
  local.transcribe.mockReturnValue(new Promise(() => {}))
  const hanging = expect(manager.transcribe(PCM)).rejects.toBe(QUOTA)
  await vi.advanceTimersByTimeAsync(180_000)
  await hanging
  vi.useRealTimers()
})

test('a service that has failed is told of once, and gets as long as ever for the next recording', async () => {
  vi.useFakeTimers()
  const told = vi.fn()
  manager.on('service-failing', told)
  cloud.transcribe.mockRejectedValue(new DOMException('No answer', 'TimeoutError'))
  expect([await manager.transcribe(PCM), await manager.transcribe(PCM)]).toEqual(['local', 'local'])
  expect(told.mock.calls).toMatchObject([[{ reason: { key: 'zared.warning.speechService' } }]])

  cloud.transcribe.mockImplementation(() => pause(25_000).then(() => 'cloud'))
  const heard = manager.transcribe(PCM)
  await vi.advanceTimersByTimeAsync(25_000)
  expect(await heard).toBe('cloud')
  vi.useRealTimers()
})

test('an unknown provider is answered locally, whatever the fallback setting says', async () => {
  initInMemoryConfig({ sttProvider: 'gone' as never, sttFallbackToLocal: false })
  expect(await manager.transcribe(PCM)).toBe('local')
  expect(await manager.testConnection({ provider: 'gone' })).toMatchObject({ success: false })
  expect(manager.getStatus()).toMatchObject({ engineState: 'ready', engineVersion: null, activeProvider: 'gone' })
})

test('a provider’s settings are merged, filled from its defaults, and tried out before they are stored', async () => {
  manager.setProviderConfig('openai', { apiKey: 'key' })
  manager.setProviderConfig('openai', { baseUrl: 'http://localhost:1/v1/' })
  expect(manager.getProviderConfig('openai')).toEqual({
    apiKey: 'key',
    baseUrl: 'http://127.0.0.1:1/v1',
    modelId: 'whisper-1',
    temperature: 0,
  })
  await manager.testConnection({ provider: 'openai', apiKey: '' })
  expect(cloud.testConnection).toHaveBeenCalledWith(
    expect.objectContaining({ apiKey: '', modelId: 'whisper-1' }),
    expect.objectContaining({ language: 'auto' }),
  )
  expect(configGet('sttProviderConfigs').openai?.apiKey).toBe('key')
})

test('only the local engine has models to miss and to give back', () => {
  configSet('sttModelId', 'tiny')
  expect(manager.getMissingModel()).toBeNull()
  manager.setProvider('local')
  expect(local.releasePrimaryModel).not.toHaveBeenCalled()
  expect(manager.getMissingModel()).toBe('tiny')
  manager.setProvider('groq')
  expect(local.releasePrimaryModel).toHaveBeenCalledOnce()
})
