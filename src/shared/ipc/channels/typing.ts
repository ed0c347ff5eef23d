import type { Empty, SuggestionOverlayPayload, SuggestionUpdatePayload } from '../../popups/payloads.ts'
import type { SuggestionOutcome } from '../../suggestions/policy.ts'
import type {
  InputActivityEvent,
  InputInsightsSummary,
  InputPrivacyReceipt,
  InputTelemetryState,
  PersonalGraphQueryResult,
  PersonalGraphStats,
  PersonalPhraseEntry,
} from '../../typing/input-telemetry.ts'
import type { SuggestionConfigPatch, SuggestionHistoryItem, SuggestionState } from '../../typing/suggestion-state.ts'
import { oneWay, request, toMainWindow, toPopup, withoutPage } from '../channel.ts'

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
    'inputTelemetry:activity': withoutPage(toMainWindow<InputActivityEvent>()),
    'inputTelemetry:stateChanged': toMainWindow<InputTelemetryState>(),
  },
  SUGGESTION: {
    'suggestion:getState': request<void, SuggestionState>(),
    'suggestion:setConfig': request<SuggestionConfigPatch, SuggestionState>(),
    'suggestion:requestNow': request<void, SuggestionOutcome>(),
    'suggestion:accept': withoutPage(request<{ index?: number } | undefined, SuggestionOutcome>()),
    'suggestion:next': withoutPage(request<void, SuggestionState>()),
    'suggestion:prev': withoutPage(request<void, SuggestionState>()),
    'suggestion:dismiss': withoutPage(request()),
    'suggestion:getHistory': request<{ limit?: number } | undefined, SuggestionHistoryItem[]>(),
    'suggestion:updated': withoutPage(toMainWindow<SuggestionState>()),
    'suggestion:cleared': withoutPage(toMainWindow<{ reason: string }>()),
    'suggestion:stateChanged': toMainWindow<SuggestionState>(),
  },
  POPUP_SUGGESTION: {
    'suggestionPopup:accept': oneWay<number>('popup'),
    'suggestionPopup:dismiss': oneWay('popup'),
    'suggestionPopup:show': toPopup<SuggestionOverlayPayload>(),
    'suggestionPopup:update': toPopup<SuggestionUpdatePayload>(),
    'suggestionPopup:hide': toPopup<Empty>(),
  },
} as const
