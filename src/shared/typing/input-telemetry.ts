import type { GraphEdge } from './personal/related-sentences.ts'

export const ACTIVITY_COUNTERS = [
  'keystrokes',
  'shortcuts',
  'backspaces',
  'clicks',
  'doubleClicks',
  'scrollTicks',
  'mouseDistancePx',
  'chars',
  'words',
  'sentences',
  'activeMs',
] as const

export type InputActivityBucket = Record<(typeof ACTIVITY_COUNTERS)[number], number>

export function emptyActivityBucket(): InputActivityBucket {
  return Object.fromEntries(ACTIVITY_COUNTERS.map((counter) => [counter, 0])) as InputActivityBucket
}

/** Adds what is there of `more` to the first bucket. */
export function mergeActivityBucket(target: InputActivityBucket, more: Partial<InputActivityBucket>): void {
  for (const counter of ACTIVITY_COUNTERS) target[counter] += more[counter] ?? 0
}

/** What the settings show of the observation of typing: names, lengths and flags, never typed text. */
export interface InputTelemetryState {
  enabled: boolean
  paused: boolean
  running: boolean
  learnTypedText: boolean
  excludedApps: string[]
  appName: string | null
  windowTitle: string | null
  bridgeReason: string
  bridgeAvailable: boolean
  lastSnapshotAt: number
  lastSnapshot: {
    at: number
    appName: string | null
    windowTitle: string | null
    editable: boolean
    isPassword: boolean
    composing: boolean
    textSource: string
    textLength: number
    caretFallback: boolean
  } | null
  exclusionRecommendation: {
    appName: string
    reason: 'repeated-unreadable' | 'repeated-empty'
    samples: number
  } | null
}

export interface InputActivityEvent {
  totals: InputActivityBucket
  appName: string | null
}

export type HourActivity = Pick<InputActivityBucket, 'keystrokes' | 'clicks' | 'chars' | 'backspaces' | 'activeMs'> & {
  hour: number
}
export type DayActivity = Pick<
  InputActivityBucket,
  'keystrokes' | 'clicks' | 'words' | 'sentences' | 'mouseDistancePx' | 'activeMs'
> & { date: string }
export interface Acceptance {
  total: number
  accepted: number
  acceptRate: number
  avgLatencyMs: number | null
}

export interface InputInsightsSummary {
  days: number
  totals: InputActivityBucket
  daily: DayActivity[]
  topHours: HourActivity[]
  hourly: HourActivity[]
  topApps: { appName: string; keystrokes: number; clicks: number; activeMs: number }[]
  phraseCount: number
  sampleCount: number
  averages: Record<
    | 'keystrokes'
    | 'clicks'
    | 'words'
    | 'sentences'
    | 'chars'
    | 'backspaces'
    | 'shortcuts'
    | 'scrollTicks'
    | 'mouseDistanceMeters'
    | 'activeMinutes',
    number
  >
  activeDays: number
  longestStreakDays: number
  peakDay: DayActivity | null
  suggestions: Acceptance
  friction: { rate: number; editsPer100Chars: number; band: 'steady' | 'watch' | 'high' }
  flowWindows: { hour: number; score: number; activeMinutes: number; chars: number; frictionRate: number }[]
  suggestionApps: (Acceptance & { appName: string })[]
}

export function emptyInsightsSummary(days: number): InputInsightsSummary {
  return {
    days,
    totals: emptyActivityBucket(),
    daily: [],
    topHours: [],
    hourly: Array.from({ length: 24 }, (_, hour) => ({
      hour,
      keystrokes: 0,
      clicks: 0,
      chars: 0,
      backspaces: 0,
      activeMs: 0,
    })),
    topApps: [],
    phraseCount: 0,
    sampleCount: 0,
    averages: {
      keystrokes: 0,
      clicks: 0,
      words: 0,
      sentences: 0,
      chars: 0,
      backspaces: 0,
      shortcuts: 0,
      scrollTicks: 0,
      mouseDistanceMeters: 0,
      activeMinutes: 0,
    },
    activeDays: 0,
    longestStreakDays: 0,
    peakDay: null,
    suggestions: { total: 0, accepted: 0, acceptRate: 0, avgLatencyMs: null },
    friction: { rate: 0, editsPer100Chars: 0, band: 'steady' },
    flowWindows: [],
    suggestionApps: [],
  }
}

export interface InputPrivacyReceipt {
  /** False where the model that reads what is typed runs on another machine. */
  localOnly: boolean
  rawKeyContentStored: false
  retention: {
    activityDays: number
    typingSamplesDays: number
    suggestionDays: number
    personalPhrases: 'until-deleted'
  }
  counts: { activityBuckets: number; typingSamples: number; personalPhrases: number; suggestions: number }
}

export type LearnedTextSource = 'typed' | 'zared' | 'suggestion' | 'clipboard'

export interface PersonalPhraseEntry {
  id: string
  phrase: string
  count: number
  source: LearnedTextSource
  appName: string | null
  lastUsedAt: number | null
  createdAt: number
}

export interface PersonalGraphStats {
  nodes: number
  followsEdges: number
  sharesTermsEdges: number
  topEdges: GraphEdge[]
  recentNodes: { text: string; terms: string[]; count: number; appName: string | null }[]
}

export interface PersonalGraphQueryResult {
  anchors: { text: string; terms: string[]; count: number }[]
  neighbors: (Pick<GraphEdge, 'kind' | 'weight'> & { text: string })[]
}
