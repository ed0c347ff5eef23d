import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { configSet } from '../settings/config-service.ts'
import { getInputTelemetryService } from './input-telemetry-service.ts'
import { getPersonalGraphService } from './personal-graph-service.ts'

/** `onConsentChanged` is told after every change, also when deleting what was collected failed. */
export function registerInputTelemetryHandlers(onConsentChanged: () => void): void {
  const observer = getInputTelemetryService()
  const changed = (change: () => void) => {
    try {
      change()
    } finally {
      onConsentChanged()
    }
    return observer.getState()
  }
  const configFailure = { code: ErrorCode.InputTelemetryConfigFailed }
  const readFailure = { code: ErrorCode.DBQueryFailed }
  const writeFailure = { code: ErrorCode.DBWriteFailed }

  handle('inputTelemetry:getState', () => observer.getState(), configFailure)
  handle(
    'inputTelemetry:setEnabled',
    ({ enabled }) => changed(() => observer.setEnabled(enabled === true)),
    configFailure,
  )
  handle('inputTelemetry:setPaused', ({ paused }) => changed(() => observer.setPaused(paused === true)), configFailure)
  handle('inputTelemetry:getSummary', (options) => observer.getSummary(options?.days), readFailure)
  handle('inputTelemetry:getPrivacyReceipt', () => observer.getPrivacyReceipt(), readFailure)
  handle('inputTelemetry:getPhrases', (options) => observer.listPhrases(options?.limit), readFailure)
  handle('inputTelemetry:deletePhrase', ({ id }) => observer.deletePhrase(id), writeFailure)
  handle(
    'inputTelemetry:clearAll',
    () => {
      // They were typed as well.
      configSet('typoIgnoredWords', [])
      observer.clearAll()
    },
    writeFailure,
  )
  handle('inputTelemetry:getGraph', () => getPersonalGraphService().getStats(), readFailure)
  handle('inputTelemetry:queryGraph', ({ text, limit }) => getPersonalGraphService().query(text, limit), readFailure)
}
