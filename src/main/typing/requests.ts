import { ErrorCode } from '../../shared/errors.ts'
import { emptyInsightsSummary } from '../../shared/typing/input-telemetry.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'
import { getInputTelemetryService } from './input-telemetry-service.ts'

export function registerInputTelemetryHandlers(): void {
  handle('inputTelemetry:getState', () => getInputTelemetryService().getState())
  handle('inputTelemetry:getSummary', (options) => emptyInsightsSummary(options?.days ?? 7))
  handle('inputTelemetry:getPrivacyReceipt', () => getInputTelemetryService().getPrivacyReceipt())
  handle('inputTelemetry:getPhrases', () => [])
  handle('inputTelemetry:deletePhrase', () => false)
  handle('inputTelemetry:clearAll', () => undefined)
  handle('inputTelemetry:getGraph', () => ({
    nodes: 0,
    followsEdges: 0,
    sharesTermsEdges: 0,
    topEdges: [],
    recentNodes: [],
  }))
  handle('inputTelemetry:queryGraph', () => ({ anchors: [], neighbors: [] }))
  refuse(ErrorCode.InputTelemetryConfigFailed, 'Typing observation is not available in this version', [
    'inputTelemetry:setEnabled',
    'inputTelemetry:setPaused',
  ])
}
