import type { Empty, SuggestionOverlayPayload, SuggestionUpdatePayload } from '../../popups/payloads.ts'
import type {
  InputActivityEvent,
  InputInsightsSummary,
  InputPrivacyReceipt,
  InputTelemetryState,
  PersonalGraphQueryResult,
  PersonalGraphStats,
  PersonalPhraseEntry,
} from '../../typing/input-telemetry.ts'
import type { SuggestionConfigPatch, SuggestionState } from '../../typing/suggestion-state.ts'
import { broadcast, oneWay, request } from '../channel.ts'

export const typingChannels = {
  INPUT_TELEMETRY: {
    'inputTelemetry:getState': request<void, InputTelemetryState>(),
    'inputTelemetry:setEnabled': request<{ enabled: boolean }, InputTelemetryState>(),
    'inputTelemetry:setPaused': request<{ paused: boolean }, InputTelemetryState>(),
    'inputTelemetry:getSummary': request<{ days?: number } | undefined, InputInsightsSummary>(),
    'inputTelemetry:getPrivacyReceipt': request<void, InputPrivacyReceipt>(),
    'inputTelemetry:getPhrases': request<{ limit?: number } | undefined, PersonalPhraseEntry[]>(),
    'inputTelemetry:deletePhrase': request<{ id: string }, boolean>(),
    'inputTelemetry:clearAll': request(),
    'inputTelemetry:getGraph': request<void, PersonalGraphStats>(),
    'inputTelemetry:queryGraph': request<{ text: string; limit?: number }, PersonalGraphQueryResult>(),
    'inputTelemetry:activity': broadcast<InputActivityEvent, 'main'>('main'),
    'inputTelemetry:stateChanged': broadcast<InputTelemetryState, 'main'>('main'),
  },
  SUGGESTION: {
    'suggestion:getState': request<void, SuggestionState>(),
    'suggestion:setConfig': request<SuggestionConfigPatch, SuggestionState>(),
    'suggestion:requestNow': request<unknown, unknown>(),
    'suggestion:accept': request<{ index?: number }, unknown>(),
    'suggestion:next': request<void, SuggestionState>(),
    'suggestion:prev': request<void, SuggestionState>(),
    'suggestion:dismiss': request(),
    'suggestion:getHistory': request<unknown, unknown>(),
    'suggestion:updated': broadcast<SuggestionState, 'main'>('main'),
    'suggestion:cleared': broadcast<{ reason: string }, 'main'>('main'),
    'suggestion:stateChanged': broadcast<SuggestionState, 'main'>('main'),
  },
  POPUP_SUGGESTION: {
    'suggestionPopup:accept': oneWay<number>('popup'),
    'suggestionPopup:dismiss': oneWay('popup'),
    'suggestionPopup:show': broadcast<SuggestionOverlayPayload, 'popup'>('popup'),
    'suggestionPopup:update': broadcast<SuggestionUpdatePayload, 'popup'>('popup'),
    'suggestionPopup:hide': broadcast<Empty, 'popup'>('popup'),
  },
} as const
