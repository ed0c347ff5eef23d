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
import { broadcast, oneWay, request } from '../channel.ts'

export const appChannels = {
  WINDOW: {
    'window:isMaximized': request<unknown, unknown>(),
    'window:minimize': oneWay<unknown>('page'),
    'window:maximize': oneWay<unknown>('page'),
    'window:close': oneWay<unknown>('page'),
    'window:hideResultPopup': oneWay('popup'),
    'window:tipStateChanged': broadcast<TipStatePayload, 'popup'>('popup'),
  },
  SYSTEM: {
    'system:getPlatform': request<unknown, unknown>(),
    'system:getVersion': request<unknown, unknown>(),
    'system:checkMicPermission': request<unknown, unknown>(),
    'system:openExternal': request<unknown, unknown>(),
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
    'app:dataChanged': broadcast<unknown, 'all'>('all'),
  },
  SUPPORT: {
    'support:getDiagnostics': request<unknown, unknown>(),
    'support:queryAI': request<unknown, unknown>(),
    'support:createTicket': request<unknown, unknown>(),
  },
} as const
