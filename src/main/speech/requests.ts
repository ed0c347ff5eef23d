import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import type { RuntimeComponent } from '../../shared/speech/types.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { handle } from '../ipc/handle.ts'
import { sourceOf } from '../runtime/component-source.ts'
import { isRuntimeComponent } from '../runtime/runtime-index.ts'
import { getRuntimeProvisioner } from '../runtime/runtime-provisioner.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLocalSTTService } from '../speech-engine/local-stt-service.ts'
import { getSTTManager } from './stt-manager.ts'

export function registerSTTHandlers(): void {
  const provisioner = getRuntimeProvisioner()
  const local = getLocalSTTService()
  const manager = getSTTManager()
  const failure = (code: number, message: string) => ({ code, message })

  provisioner.on('progress', (progress) => safeSendToRenderer('runtime:progress', progress))
  handle(
    'runtime:getStatus',
    () => provisioner.getStatus().map((status) => ({ ...status, source: sourceOf(status.component) })),
    { code: ErrorCode.ConfigReadFailed, keepsCode: true },
  )
  handle(
    'runtime:ensure',
    async (argument) => {
      const { component, force } = parseRuntimeEnsureRequest(argument)
      return { component, binaryPath: await provisioner.ensure(component, { force }) }
    },
    { code: ErrorCode.STTSidecarSpawnFailed, keepsCode: true },
  )

  local.on('download-progress', (progress) => safeSendToRenderer('stt:downloadProgress', progress))
  manager.on('provider-changed', () => safeSendToRenderer('stt:statusChanged', { status: manager.getStatus() }))

  handle(
    'stt:getStatus',
    () => manager.getStatus(),
    failure(ErrorCode.STTSidecarCommunicationFailed, 'Failed to get STT status'),
  )
  handle('stt:getModels', () => local.getModels(), failure(ErrorCode.STTModelNotFound, 'Failed to get models'))
  handle('stt:getActiveModel', () => configGet('sttModelId'))
  handle('stt:hearsWithoutModel', async () => {
    await local.prepareStandIn()
    return local.hearsWithoutModel
  })
  handle(
    'stt:setModel',
    async ({ modelId }) => {
      configSet('sttModelId', modelId)
      // A model that isn't on disk is only remembered: loading it would start a download.
      if (manager.getActiveProvider() === 'local' && local.isModelInstalled(modelId)) await local.initialize(modelId)
    },
    failure(ErrorCode.STTModelLoadFailed, 'Failed to set STT model'),
  )
  handle(
    'stt:downloadModel',
    async ({ modelId }) => {
      await local.downloadModel(modelId)
      // The next words needn't wait for it.
      if (manager.getActiveProvider() === 'local' && modelId === configGet('sttModelId')) {
        local.initialize(modelId).catch(() => {})
      }
    },
    { ...failure(ErrorCode.STTModelDownloadFailed, 'Model download failed'), keepsCode: true },
  )
  handle('stt:cancelDownload', () => local.cancelDownload())
  handle('stt:getLanguage', () => configGet('sttLanguage'))
  handle('stt:setLanguage', ({ language }) => configSet('sttLanguage', language), {
    code: ErrorCode.ConfigWriteFailed,
    keepsCode: true,
  })
  handle(
    'stt:getProviders',
    () => manager.getProviders(),
    failure(ErrorCode.STTTranscriptionFailed, 'Failed to get providers'),
  )
  handle('stt:getActiveProvider', () => manager.getActiveProvider())
  handle(
    'stt:setProvider',
    ({ provider }) => manager.setProvider(provider),
    failure(ErrorCode.STTTranscriptionFailed, 'Failed to set STT provider'),
  )
  handle(
    'stt:getProviderConfig',
    ({ provider }) => manager.getProviderConfig(provider),
    failure(ErrorCode.STTTranscriptionFailed, 'Failed to get provider config'),
  )
  handle(
    'stt:setProviderConfig',
    ({ provider, config }) => manager.setProviderConfig(provider, config),
    failure(ErrorCode.STTTranscriptionFailed, 'Failed to set provider config'),
  )
  handle('stt:testConnection', async (request) => {
    try {
      return await manager.testConnection(request)
    } catch (thrown) {
      return { success: false, latencyMs: 0, message: `연결 테스트 실패: ${causeOf(thrown)}` }
    }
  })
}

/** The settings ask with the component alone and mean a fresh installation. */
function parseRuntimeEnsureRequest(argument: unknown): { component: RuntimeComponent; force: boolean } {
  const { component, force } = (typeof argument === 'object' && argument !== null ? argument : {}) as {
    component?: unknown
    force?: unknown
  }
  if (!isRuntimeComponent(component)) {
    throw new VyraError(ErrorCode.ConfigInvalidValue, `알 수 없는 런타임 구성 요소: ${String(component)}`)
  }
  return { component, force: force !== false }
}
