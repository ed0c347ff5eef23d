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
import { oneWay, request, toAllWindows, toPopup, withoutPage } from '../channel.ts'
import type { DataChangedEvent } from '../data-changed.ts'

export const appChannels = {
  WINDOW: {
    'window:isMaximized': request<void, boolean>(),
    'window:minimize': oneWay('page'),
    'window:maximize': oneWay('page'),
    'window:close': oneWay('page'),
    'window:quit': oneWay('page'),
    'window:hideResultPopup': oneWay('popup'),
    'window:tipStateChanged': toPopup<TipStatePayload>(),
  },
  SYSTEM: {
    'system:getPlatform': request<void, string>(),
    'system:getVersion': request<void, string>(),
    'system:hasTray': request<void, boolean>(),
    'system:canReadScreen': request<void, boolean>(),
    /** Whether keys and sign-ins outlive the program. */
    'system:keepsSecrets': request<void, boolean>(),
    'system:checkMicPermission': withoutPage(request<void, 'granted' | 'denied' | 'unknown'>()),
    'system:openExternal': request<{ url: string }>(),
  },
  POPUP_RESULT: {
    'result:measured': oneWay<PanelSize>('popup'),
    'result:prepare': toPopup<ResultPreparePayload>(),
    'result:show': toPopup<ResultShowPayload>(),
    'result:copyFailed': toPopup<Empty>(),
  },
  POPUP_HISTORY: {
    'history:itemSelected': oneWay<{ id: string; text: string }>('popup'),
    'history:popupDismissed': oneWay<Empty>('popup'),
    'history:showItems': toPopup<HistoryPickerPayload>(),
    'history:show': toPopup<Empty>(),
    'history:hide': toPopup<Empty>(),
    'history:keyEvent': toPopup<{ key: PickerKey }>(),
  },
  POPUP_COMMAND: {
    'command:selected': oneWay<CommandChoice>('popup'),
    'command:dismissed': oneWay<Empty>('popup'),
    'command:showItems': toPopup<CommandPickerPayload>(),
    'command:show': toPopup<Empty>(),
    'command:hide': toPopup<Empty>(),
    'command:keyEvent': toPopup<{ key: PickerKey }>(),
  },
  CLIPBOARD: {
    'clipboard:copy': oneWay<string>('popup'),
  },
  APP: {
    'app:dataChanged': toAllWindows<DataChangedEvent>(),
  },
  SUPPORT: {
    'support:getDiagnostics': withoutPage(request<void, SupportDiagnostics>()),
    'support:queryAI': withoutPage(request<{ question?: string; query?: string }, SupportAnswer>()),
    'support:createTicket': withoutPage(request<SupportTicketRequest, SupportTicket>()),
  },
} as const
