import { ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { refuse } from '../ipc/refuse.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { storeSuggestionConfig } from './suggestion-config.ts'
import { getSuggestionService } from './suggestion-service.ts'

export function registerSuggestionHandlers(): void {
  handle('suggestion:getState', () => getSuggestionService().getState())
  handle('suggestion:next', () => getSuggestionService().getState())
  handle('suggestion:prev', () => getSuggestionService().getState())
  handle('suggestion:dismiss', () => undefined)
  handle('suggestion:getHistory', () => [])
  handle(
    'suggestion:setConfig',
    (patch) => {
      storeSuggestionConfig(patch)
      getInputTelemetryService().applyConfig()
      return getSuggestionService().getState()
    },
    { code: ErrorCode.ConfigWriteFailed },
  )
  refuse(ErrorCode.SuggestionDisabled, 'Typing suggestions are not available in this version', [
    'suggestion:requestNow',
    'suggestion:accept',
  ])
}
