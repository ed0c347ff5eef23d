import type { SuggestionCorrection } from '../popups/payloads.ts'
import type { AnchorKind } from '../popups/placement.ts'
import type { ScreenRectangle } from './typed-context.ts'

export interface SuggestionCandidate {
  text: string
  rank: number
  /** Continues the last word: inserted without a blank. */
  joint?: 'attach'
  source?: 'personal'
}

export interface SuggestionProvenance {
  mode: 'local-model' | 'local-memory'
  continuationCount: number
  relatedCount: number
  phraseCount: number
  appPhraseCount: number
}

type SuggestionNotice = 'no-suggestion'

export interface SuggestionState {
  candidates: SuggestionCandidate[]
  activeIndex: number
  generating: boolean
  warmingUp: boolean
  partialText: string | null
  provenance: SuggestionProvenance | null
  /** Applied together with the accepted candidate. */
  correction: SuggestionCorrection | null
  notice: SuggestionNotice | null
  enabled: boolean
  modelId: string | null
  modelAvailable: boolean
  visible: boolean
  targetTotal: number
  anchor: ScreenRectangle | null
  anchorKind: AnchorKind
  appName: string | null
  updatedAt: number
  lastSkipReason: string | null
  requestsToday: number
  coolingDown: boolean
  dailyBudget: number
  lastLatencyMs: number | null
  triggerDelayMs: number
  minPrefixChars: number
  requestTimeoutMs: number
  learnTypedText: boolean
  telemetryEnabled: boolean
  overlayInteractive: boolean
  typoAutoCorrect: boolean
}

/** A suggestion that was shown once. */
export interface SuggestionHistoryItem {
  id: string
  appName: string | null
  prefixText: string
  suggestionText: string
  model: string | null
  latencyMs: number | null
  accepted: boolean
  createdAt: number
}

/** Only the fields that are present change. */
export interface SuggestionConfigPatch {
  enabled?: boolean
  modelId?: string | null
  triggerDelayMs?: number
  minPrefixChars?: number
  maxRequestsPerMinute?: number
  dailyBudget?: number
  requestTimeoutMs?: number
  overlayInteractive?: boolean
  typoAutoCorrect?: boolean
  learnTypedText?: boolean
  excludedApps?: string[]
}
