export const ZARED_ACTIONS = [
  'open_app',
  'open_url',
  'open_file',
  'keyboard_shortcut',
  'type_text',
  'system_command',
] as const
export type ZaredActionName = (typeof ZARED_ACTIONS)[number]

export interface ZaredActionPlan {
  action: ZaredActionName
  target: string
  description: string
  /** False for anything destructive. */
  safe: boolean
}

export interface ZaredActionPreset {
  keywords: readonly string[]
  action: ZaredActionPlan
}

export interface ZaredActionHistoryEntry {
  id: string
  userText: string
  plan: ZaredActionPlan
  executed: boolean
  timestamp: number
}
