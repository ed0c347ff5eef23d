import type { ScreenRectangle } from './typed-context.ts'

export type FocusTextSource = 'value' | 'text' | 'legacy' | 'none'

/** The element with the keyboard focus, in whatever application, as the accessibility interface shows it. */
export interface FocusSnapshot {
  available: boolean
  /** Why it is unavailable. */
  reason?: string
  isPassword: boolean
  isEditable: boolean
  isComposing: boolean
  hasSelection: boolean
  controlType?: string
  controlName?: string
  className?: string
  textSource: FocusTextSource
  /** Empty for a password field. */
  text: string
  caretOffset: number | null
  caretRect: ScreenRectangle | null
  elementRect: ScreenRectangle | null
  windowTitle: string | null
  /** Not known here: the foreground window tells the application. */
  appName: string | null
  processId: number | null
  capturedAt: number
}

export function emptyFocusSnapshot(reason: string, now: number): FocusSnapshot {
  return {
    available: false,
    reason,
    isPassword: false,
    isEditable: false,
    isComposing: false,
    hasSelection: false,
    textSource: 'none',
    text: '',
    caretOffset: null,
    caretRect: null,
    elementRect: null,
    windowTitle: null,
    appName: null,
    processId: null,
    capturedAt: now,
  }
}
