import type { HistoryEntry } from '../records/types.ts'
import type { PopupI18nStrings } from './texts.ts'

interface Translated {
  _i18n: PopupI18nStrings
}

/** "idle" while the tip is hidden. */
export type TipState = 'idle' | 'preparing' | 'recording' | 'thinking' | 'done' | 'error'
export type TipStatePayload = Translated & { state: TipState; errorMessage?: string }

export type ResultPreparePayload = Translated & { text: string }
export interface PanelSize {
  width: number
  height: number
}
export interface ResultShowPayload {
  /** 0 or less leaves the popup open until the user closes it. */
  autoHideMs: number
}

export type PickerKey =
  'ArrowUp' | 'ArrowDown' | 'Enter' | 'Escape' | '0' | '1' | '2' | '3' | '4' | '5' | '6' | '7' | '8' | '9'

export type HistoryPickerEntry = Pick<HistoryEntry, 'id' | 'polishedText' | 'originalText' | 'createdAt'>
export type HistoryPickerPayload = Translated & { entries: HistoryPickerEntry[] }

export interface PickerCommand {
  id: string
  name: string
  description?: string | null
}
export type CommandPickerPayload = Translated & {
  commands: PickerCommand[]
  /** Ids of the commands in use, separated by commas; `null` when the text is inserted as it was said. */
  activeId: string | null
}
/** Both empty for the row that clears the command. */
export interface CommandChoice {
  id: string
  name: string
}

/** A picker or overlay message that says everything by its name. */
export type Empty = Record<string, never>

export interface SuggestionKeyHints {
  /** The modifiers that the first three hints have in common; their labels then leave them out. */
  shared: string | null
  move: string | null
  accept: string | null
  word: string | null
  close: 'Esc'
}

/** What the suggestion overlay draws; the height of its window follows from it. */
export interface SuggestionOverlayContent {
  candidates: readonly { text: string }[]
  activeIndex: number
  /** How many candidates are still expected in all; by default those that are there. */
  targetTotal?: number
  generating?: boolean
  warmingUp?: boolean
  partialText?: string | null
  provenance?: { mode: string } | null
  correction?: SuggestionCorrection | null
  notice?: string | null
}
export interface SuggestionCorrection {
  from: string
  to: string
  edits: readonly { start: number; end: number; to: string }[]
}
export type SuggestionUpdatePayload = SuggestionOverlayContent & { targetTotal: number; _keyHints: SuggestionKeyHints }
export type SuggestionOverlayPayload = Required<SuggestionOverlayContent> &
  Translated & { appName: string | null; _keyHints: SuggestionKeyHints }
