import { registerZaredActionHandlers } from '../actions/requests.ts'
import { registerAudioHandlers } from '../audio/requests.ts'
import { registerCaptionHandlers } from '../captions/requests.ts'
import { registerCloudSyncHandlers } from '../cloud/requests.ts'
import { registerZaredConversationHandlers } from '../conversation/requests.ts'
import { registerZaredHandlers } from '../dictation/requests.ts'
import { registerTemplateHandlers } from '../dictation-templates/requests.ts'
import { registerDictionaryHandlers } from '../dictionary/requests.ts'
import { registerFileTranscriptionHandlers } from '../file-transcription/requests.ts'
import {
  registerChainHandlers,
  registerInstructionHandlers,
  registerZaredCommandHandlers,
} from '../instructions/requests.ts'
import { registerKeyBindingHandlers } from '../keys/requests.ts'
import { registerRAGHandlers } from '../knowledge/requests.ts'
import { registerLLMHandlers } from '../language/requests.ts'
import { registerMeetingSummaryHandlers } from '../meetings/model-work/summary-requests.ts'
import { registerMeetingDocTemplateHandlers, registerMeetingModeHandlers } from '../meetings/requests.ts'
import { registerHistoryHandlers, registerMemoHandlers, registerUnifiedSearchHandlers } from '../records/requests.ts'
import { registerContextHandlers } from '../screen-context/requests.ts'
import { registerConfigHandlers } from '../settings/requests.ts'
import { registerSTTHandlers } from '../speech/requests.ts'
import { registerSuggestionHandlers } from '../suggestions/requests.ts'
import { getSuggestionService } from '../suggestions/suggestion-service.ts'
import { registerSupportHandlers } from '../support/requests.ts'
import { getLogger } from '../system/logger.ts'
import { registerSystemHandlers } from '../system/requests.ts'
import { registerInputTelemetryHandlers } from '../typing/requests.ts'
import { registerAppUpdateHandlers } from '../updates/requests.ts'
import { registerWindowHandlers } from '../windows/requests.ts'

const REGISTRARS = [
  registerAudioHandlers,
  registerConfigHandlers,
  registerWindowHandlers,
  registerSystemHandlers,
  registerZaredHandlers,
  registerSTTHandlers,
  registerKeyBindingHandlers,
  registerLLMHandlers,
  registerHistoryHandlers,
  registerUnifiedSearchHandlers,
  registerDictionaryHandlers,
  registerInstructionHandlers,
  registerMemoHandlers,
  registerZaredCommandHandlers,
  registerContextHandlers,
  registerCaptionHandlers,
  registerChainHandlers,
  registerFileTranscriptionHandlers,
  registerMeetingSummaryHandlers,
  registerTemplateHandlers,
  registerZaredConversationHandlers,
  registerRAGHandlers,
  registerZaredActionHandlers,
  registerMeetingModeHandlers,
  registerMeetingDocTemplateHandlers,
  registerCloudSyncHandlers,
  registerSupportHandlers,
  () => registerInputTelemetryHandlers(() => getSuggestionService().handleInputConsentChanged()),
  registerSuggestionHandlers,
  registerAppUpdateHandlers,
]

/** Installs everything that pages can ask for, once. */
export function registerAllIpcHandlers(): void {
  for (const register of REGISTRARS) register()
  getLogger('ipc').info('All IPC handlers registered')
}
