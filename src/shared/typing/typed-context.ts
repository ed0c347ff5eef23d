import type { AnchorKind } from '../popups/placement.ts'

/** In physical screen pixels, as other programs report it. */
export interface ScreenRectangle {
  x: number
  y: number
  width: number
  height: number
}

/** One reading of the text field that has the focus, whichever program it belongs to. */
export interface TypedContext {
  /** The text before the caret that typing is continuing. */
  prefix: string
  fullText: string
  /** Before or behind the caret; empty where it isn't known. */
  selectedText?: string
  caretOffset: number | null
  anchor: ScreenRectangle | null
  anchorKind: AnchorKind
  isPassword: boolean
  isEditable: boolean
  /** For e-mail addresses, links, user names, codes and private numbers; its text isn't told. */
  isForCodes?: boolean
  /** An input-method composition is open at the caret. */
  isComposing: boolean
  hasSelection: boolean
  available: boolean
  appName: string | null
  windowTitle: string | null
  windowHandle: number | null
  idleMs: number
  capturedAt: number
  inputRevision: number
  /** Since the program started, in all windows that may be read. */
  typedKeys: number
  /** Compared for equality only; absent where the system has no such tick. */
  nativeInputTick?: number | null
  editedSinceFocus: boolean
  typedRecently: boolean
  /** Absent counts as reliable. */
  caretReliable?: boolean
  /** Keys that were typed before don't show yet. */
  isBehind?: boolean
  documentBefore?: string | null
  vimMode?: 'insert' | 'normal' | 'command' | null
  terminalMode?: true
}
