export const PRIMARY_ROUTES = ['home', 'records', 'meetings'] as const
export const TOOL_ROUTES = ['conversation', 'commands', 'dictionary', 'knowledge'] as const

export type AppRoute = (typeof PRIMARY_ROUTES)[number] | (typeof TOOL_ROUTES)[number] | 'search' | 'settings'

export interface RouteParams {
  query?: string
  recordId?: string
  meetingSessionId?: string
  /** The moment of that meeting to show. */
  meetingTimestampMs?: number
  startMeeting?: boolean
  settingsTab?: SettingsTabId
}

export const SETTINGS_TAB_ORDER = ['general', 'audio', 'stt', 'llm', 'input', 'cloud', 'about'] as const
export type SettingsTabId = (typeof SETTINGS_TAB_ORDER)[number]
export const SETTINGS_TAB_LABELS = {
  general: 'settings.tabs.general',
  audio: 'settings.tabs.audio',
  stt: 'settings.tabs.stt',
  llm: 'settings.tabs.llm',
  input: 'input.tab',
  cloud: 'settings.tabs.cloud',
  about: 'settings.tabs.about',
} as const satisfies Record<SettingsTabId, string>
export const DEFAULT_SETTINGS_TAB: SettingsTabId = 'general'

export function isSettingsTabId(value: unknown): value is SettingsTabId {
  return SETTINGS_TAB_ORDER.includes(value as SettingsTabId)
}
