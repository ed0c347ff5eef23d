import type { Empty, SuggestionOverlayPayload, SuggestionUpdatePayload } from '../../popups/payloads.ts'
import { broadcast, oneWay, request } from '../channel.ts'

export const typingChannels = {
  INPUT_TELEMETRY: {
    'inputTelemetry:getState': request<unknown, unknown>(),
    'inputTelemetry:setEnabled': request<unknown, unknown>(),
    'inputTelemetry:setPaused': request<unknown, unknown>(),
    'inputTelemetry:getSummary': request<unknown, unknown>(),
    'inputTelemetry:getPrivacyReceipt': request<unknown, unknown>(),
    'inputTelemetry:getPhrases': request<unknown, unknown>(),
    'inputTelemetry:deletePhrase': request<unknown, unknown>(),
    'inputTelemetry:clearAll': request<unknown, unknown>(),
    'inputTelemetry:getGraph': request<unknown, unknown>(),
    'inputTelemetry:queryGraph': request<unknown, unknown>(),
    'inputTelemetry:activity': broadcast<unknown, 'main'>('main'),
    'inputTelemetry:stateChanged': broadcast<unknown, 'main'>('main'),
  },
  SUGGESTION: {
    'suggestion:getState': request<unknown, unknown>(),
    'suggestion:setConfig': request<unknown, unknown>(),
    'suggestion:requestNow': request<unknown, unknown>(),
    'suggestion:accept': request<unknown, unknown>(),
    'suggestion:next': request<unknown, unknown>(),
    'suggestion:prev': request<unknown, unknown>(),
    'suggestion:dismiss': request<unknown, unknown>(),
    'suggestion:getHistory': request<unknown, unknown>(),
    'suggestion:updated': broadcast<unknown, 'main'>('main'),
    'suggestion:cleared': broadcast<unknown, 'main'>('main'),
    'suggestion:stateChanged': broadcast<unknown, 'main'>('main'),
  },
  POPUP_SUGGESTION: {
    'suggestionPopup:accept': oneWay<unknown>('popup'),
    'suggestionPopup:dismiss': oneWay<unknown>('popup'),
    'suggestionPopup:show': broadcast<SuggestionOverlayPayload, 'popup'>('popup'),
    'suggestionPopup:update': broadcast<SuggestionUpdatePayload, 'popup'>('popup'),
    'suggestionPopup:hide': broadcast<Empty, 'popup'>('popup'),
  },
} as const
