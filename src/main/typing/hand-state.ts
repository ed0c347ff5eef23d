import type { KeyKind } from '../../shared/typing/key-kinds.ts'

/** What the user's hands did last; never which key it was. Times in milliseconds, 0 for never. */
export interface HandState {
  /** Rises with everything that can make a reading of the focused field out of date. */
  revision: number
  lastKeyAt: number
  lastKeyKind: KeyKind | null
  /** Rises with every key that writes or removes text. */
  typedKeys: number
  lastTypedAt: number
  lastTypedWindow: number | null
  lastClickAt: number
  /** Of the keys that choose a suggestion, which count as nothing else. */
  lastSuggestionChordAt: number
  /** Characters typed one after another since the last reading: they stand right before the caret. */
  unreadKeys: number
  /** A typing key was pressed since the last click or change of window. */
  typedInFocus: boolean
  /** A guess, for applications that don't say that an input method is composing. */
  mayBeComposing: boolean
}

export function createHandState(): HandState {
  return {
    revision: 0,
    lastKeyAt: 0,
    lastKeyKind: null,
    typedKeys: 0,
    lastTypedAt: 0,
    lastTypedWindow: null,
    lastClickAt: 0,
    lastSuggestionChordAt: 0,
    unreadKeys: 0,
    typedInFocus: false,
    mayBeComposing: false,
  }
}

const RECENT_TYPING_MS = 8000
const CHORD_HOLD_MS = 1000

export function hasTypedRecently({ lastTypedAt }: HandState, now: number): boolean {
  return lastTypedAt > 0 && now - lastTypedAt <= RECENT_TYPING_MS
}

/** Some desktops take the focus from every field while a program's shortcut is held. */
export function mayChordHoldFocus({ lastSuggestionChordAt }: HandState, now: number): boolean {
  return now - lastSuggestionChordAt < CHORD_HOLD_MS
}
