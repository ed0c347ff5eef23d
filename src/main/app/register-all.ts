import { registerZaredActionHandlers } from '../actions/requests.ts'
import { registerAudioHandlers } from '../audio/requests.ts'
import { registerZaredHandlers } from '../dictation/requests.ts'
import { registerTemplateHandlers } from '../dictation-templates/requests.ts'
import { registerDictionaryHandlers } from '../dictionary/requests.ts'
import {
  registerChainHandlers,
  registerInstructionHandlers,
  registerZaredCommandHandlers,
} from '../instructions/requests.ts'
import { registerKeyBindingHandlers } from '../keys/requests.ts'
import { registerLLMHandlers } from '../language/requests.ts'
import { registerHistoryHandlers, registerMemoHandlers, registerUnifiedSearchHandlers } from '../records/requests.ts'
import { registerContextHandlers } from '../screen-context/requests.ts'
import { registerConfigHandlers } from '../settings/requests.ts'
import { registerSTTHandlers } from '../speech/requests.ts'
import { registerSupportHandlers } from '../support/requests.ts'
import { getLogger } from '../system/logger.ts'
import { registerSystemHandlers } from '../system/requests.ts'
import { registerRAGHandlers, registerZaredConversationHandlers } from '../unavailable/assistant-tools.ts'
import { registerCaptionHandlers } from '../unavailable/captions.ts'
import { registerCloudSyncHandlers } from '../unavailable/cloud-account.ts'
import {
  registerFileTranscriptionHandlers,
  registerMeetingDocTemplateHandlers,
  registerMeetingModeHandlers,
  registerMeetingSummaryHandlers,
} from '../unavailable/meetings.ts'
import { registerInputTelemetryHandlers } from '../unavailable/typing-observation.ts'
import { registerSuggestionHandlers } from '../unavailable/typing-suggestions.ts'
import { registerAppUpdateHandlers } from '../unavailable/updates.ts'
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
  registerInputTelemetryHandlers,
  registerSuggestionHandlers,
  registerAppUpdateHandlers,
]

/** Installs everything that pages can ask for, once. */
export function registerAllIpcHandlers(): void {
  for (const register of REGISTRARS) register()
  getLogger('ipc').info('All IPC handlers registered')
}
