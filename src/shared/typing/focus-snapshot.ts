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
  /** What the program itself calls it; in a web page, whatever language that is in. */
  controlId?: string
  className?: string
  textSource: FocusTextSource
  /** Empty for a password field. */
  text: string
  selectedText?: string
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

/** The text before the caret; all of it where the caret isn't known. */
export function textBeforeCaret(text: string, caretOffset: number | null): string {
  return caretOffset === null || caretOffset < 0 ? text : text.slice(0, caretOffset)
}

/** Some fields show their hint, or the end of their last paragraph, as if it had been written. */
export function withoutPlaceholderText(snapshot: FocusSnapshot): FocusSnapshot {
  const cleaned = withoutRichEditEndMark(snapshot)
  const name = cleaned.controlName?.trim()
  return name && name === cleaned.text.trim() ? { ...cleaned, text: '', caretOffset: null } : cleaned
}

function withoutRichEditEndMark(snapshot: FocusSnapshot): FocusSnapshot {
  if (!snapshot.text.endsWith('\r')) return snapshot
  const text = snapshot.text.slice(0, -1)
  const { caretOffset } = snapshot
  return { ...snapshot, text, caretOffset: caretOffset === null ? null : Math.min(caretOffset, text.length) }
}

/** The hidden field of a terminal in a browser, which keeps old text until Enter. */
export function isXtermHelperControl({ className, controlName }: FocusSnapshot): boolean {
  return (
    (className ?? '').toLowerCase().includes('xterm-helper-textarea') ||
    (controlName ?? '').trim().toLowerCase() === 'terminal input'
  )
}
