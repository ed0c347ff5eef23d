import { broadcast, oneWay, request } from '../channel.ts'

export const appChannels = {
  WINDOW: {
    'window:isMaximized': request<unknown, unknown>(),
    'window:minimize': oneWay<unknown>('page'),
    'window:maximize': oneWay<unknown>('page'),
    'window:close': oneWay<unknown>('page'),
    'window:hideResultPopup': oneWay<unknown>('popup'),
    'window:tipStateChanged': broadcast<unknown>('popup'),
  },
  SYSTEM: {
    'system:getPlatform': request<unknown, unknown>(),
    'system:getVersion': request<unknown, unknown>(),
    'system:checkMicPermission': request<unknown, unknown>(),
    'system:openExternal': request<unknown, unknown>(),
  },
  POPUP_RESULT: {
    'result:measured': oneWay<unknown>('popup'),
    'result:prepare': broadcast<unknown>('popup'),
    'result:show': broadcast<unknown>('popup'),
  },
  POPUP_HISTORY: {
    'history:itemSelected': oneWay<unknown>('popup'),
    'history:popupDismissed': oneWay<unknown>('popup'),
    'history:showItems': broadcast<unknown>('popup'),
    'history:show': broadcast<unknown>('popup'),
    'history:hide': broadcast<unknown>('popup'),
    'history:keyEvent': broadcast<unknown>('popup'),
  },
  POPUP_COMMAND: {
    'command:selected': oneWay<unknown>('popup'),
    'command:dismissed': oneWay<unknown>('popup'),
    'command:showItems': broadcast<unknown>('popup'),
    'command:show': broadcast<unknown>('popup'),
    'command:hide': broadcast<unknown>('popup'),
    'command:keyEvent': broadcast<unknown>('popup'),
  },
  CLIPBOARD: {
    'clipboard:copy': oneWay<unknown>('popup'),
  },
  APP: {
    'app:dataChanged': broadcast<unknown>('all'),
  },
  SUPPORT: {
    'support:getDiagnostics': request<unknown, unknown>(),
    'support:queryAI': request<unknown, unknown>(),
    'support:createTicket': request<unknown, unknown>(),
  },
} as const
