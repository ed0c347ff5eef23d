import { ErrorCode } from '../../shared/errors.ts'
import { handle, listen } from '../ipc/handle.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { applySuggestionOverlayConfig, hideSuggestionOverlay } from '../windows/suggestion-overlay.ts'
import { getSuggestionService } from './suggestion-service.ts'
import { resolveModel, storeSuggestionConfig } from './suggestion-settings.ts'

export function registerSuggestionHandlers(): void {
  const suggestions = getSuggestionService()
  const failure = { code: ErrorCode.SuggestionGenerationFailed }
  handle('suggestion:getState', () => suggestions.getState(), failure)
  handle(
    'suggestion:setConfig',
    (patch) => {
      const modelBefore = resolveModel()
      if (patch.enabled !== undefined) suggestions.setEnabled(patch.enabled === true)
      storeSuggestionConfig(patch)
      if (patch.overlayInteractive !== undefined) applySuggestionOverlayConfig()
      suggestions.applyConfig()
      getInputTelemetryService().applyConfig()
      if (resolveModel() !== modelBefore) suggestions.handleModelChanged()
      return suggestions.getState()
    },
    { code: ErrorCode.ConfigWriteFailed },
  )
  handle('suggestion:requestNow', () => suggestions.requestNow(), failure)
  handle('suggestion:accept', (request) => suggestions.accept(request?.index), {
    code: ErrorCode.SuggestionAcceptFailed,
  })
  handle('suggestion:next', () => suggestions.next(), failure)
  handle('suggestion:prev', () => suggestions.previous(), failure)
  handle('suggestion:dismiss', () => suggestions.dismiss(), failure)
  handle('suggestion:getHistory', (request) => suggestions.getHistory(request?.limit), {
    code: ErrorCode.DBQueryFailed,
  })
  listen('suggestionPopup:accept', (index) => void suggestions.accept(index))
  listen('suggestionPopup:dismiss', () => {
    hideSuggestionOverlay()
    suggestions.dismiss()
  })
}
