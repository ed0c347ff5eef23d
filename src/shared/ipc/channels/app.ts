import type {
  CommandChoice,
  CommandPickerPayload,
  Empty,
  HistoryPickerPayload,
  PanelSize,
  PickerKey,
  ResultPreparePayload,
  ResultShowPayload,
  TipStatePayload,
} from '../../popups/payloads.ts'
import type { SupportAnswer, SupportDiagnostics, SupportTicket, SupportTicketRequest } from '../../support/support.ts'
import { broadcast, oneWay, request } from '../channel.ts'
import type { DataChangedEvent } from '../data-changed.ts'

export const appChannels = {
  WINDOW: {
    'window:isMaximized': request<void, boolean>(),
    'window:minimize': oneWay('page'),
    'window:maximize': oneWay('page'),
    'window:close': oneWay('page'),
    'window:hideResultPopup': oneWay('popup'),
    'window:tipStateChanged': broadcast<TipStatePayload, 'popup'>('popup'),
  },
  SYSTEM: {
    'system:getPlatform': request<void, string>(),
    'system:getVersion': request<void, string>(),
    'system:checkMicPermission': request<void, 'granted' | 'denied' | 'unknown'>(),
    'system:openExternal': request<{ url: string }>(),
  },
  POPUP_RESULT: {
    'result:measured': oneWay<PanelSize>('popup'),
    'result:prepare': broadcast<ResultPreparePayload, 'popup'>('popup'),
    'result:show': broadcast<ResultShowPayload, 'popup'>('popup'),
    'result:copyFailed': broadcast<Empty, 'popup'>('popup'),
  },
  POPUP_HISTORY: {
    'history:itemSelected': oneWay<{ id: string; text: string }>('popup'),
    'history:popupDismissed': oneWay<Empty>('popup'),
    'history:showItems': broadcast<HistoryPickerPayload, 'popup'>('popup'),
    'history:show': broadcast<Empty, 'popup'>('popup'),
    'history:hide': broadcast<Empty, 'popup'>('popup'),
    'history:keyEvent': broadcast<{ key: PickerKey }, 'popup'>('popup'),
  },
  POPUP_COMMAND: {
    'command:selected': oneWay<CommandChoice>('popup'),
    'command:dismissed': oneWay<Empty>('popup'),
    'command:showItems': broadcast<CommandPickerPayload, 'popup'>('popup'),
    'command:show': broadcast<Empty, 'popup'>('popup'),
    'command:hide': broadcast<Empty, 'popup'>('popup'),
    'command:keyEvent': broadcast<{ key: PickerKey }, 'popup'>('popup'),
  },
  CLIPBOARD: {
    'clipboard:copy': oneWay<string>('popup'),
  },
  APP: {
    'app:dataChanged': broadcast<DataChangedEvent, 'all'>('all'),
  },
  SUPPORT: {
    'support:getDiagnostics': request<void, SupportDiagnostics>(),
    'support:queryAI': request<{ question?: string; query?: string }, SupportAnswer>(),
    'support:createTicket': request<SupportTicketRequest, SupportTicket>(),
  },
} as const
