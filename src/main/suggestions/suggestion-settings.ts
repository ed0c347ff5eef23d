import type { ConfigKey } from '../../shared/settings/config.ts'
import {
  normalizeSuggestionPolicyConfig,
  SUGGESTION_DEFAULTS,
  type SuggestionPolicyConfig,
} from '../../shared/suggestions/policy.ts'
import type { SuggestionConfigPatch } from '../../shared/typing/suggestion-state.ts'
import { getLocalModelId } from '../language/installed-model.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { areSuggestionsEnabled, isCorrectionOn, mayModelCorrect } from '../typing/observation-mode.ts'

const MAX_EXCLUDED_APPS = 100
const MAX_APP_NAME = 120

type NumberField = 'triggerDelayMs' | 'minPrefixChars' | 'maxRequestsPerMinute' | 'dailyBudget' | 'requestTimeoutMs'
const NUMBERS: Record<NumberField, { key: ConfigKey; min: number; max: number }> = {
  triggerDelayMs: { key: 'suggestionTriggerDelayMs', min: 100, max: 2000 },
  minPrefixChars: { key: 'suggestionMinPrefixChars', min: 4, max: 40 },
  maxRequestsPerMinute: { key: 'suggestionMaxRequestsPerMinute', min: 1, max: 30 },
  dailyBudget: { key: 'suggestionDailyBudget', min: 1, max: 100_000 },
  requestTimeoutMs: { key: 'suggestionRequestTimeoutMs', min: 500, max: 60_000 },
}

const SWITCHES = {
  overlayInteractive: 'suggestionOverlayInteractive',
  typoAutoCorrect: 'typoAutoCorrectEnabled',
  learnTypedText: 'inputLearnTypedText',
} as const

/** Read anew for each decision, so that a change counts at the next pause. */
export function readPolicyConfig(): SuggestionPolicyConfig {
  return normalizeSuggestionPolicyConfig({
    triggerDelayMs: configGet('suggestionTriggerDelayMs'),
    minPrefixChars: configGet('suggestionMinPrefixChars'),
    maxRequestsPerMinute: configGet('suggestionMaxRequestsPerMinute'),
    dailyBudget: configGet('suggestionDailyBudget'),
    excludedApps: configGet('inputExcludedApps'),
  })
}

export function resolveModel(): string | null {
  return configGet('suggestionModelId') || (configGet('llmModelId') ? getLocalModelId() : null)
}

export function readTimeoutMs(): number {
  const stored: unknown = configGet('suggestionRequestTimeoutMs')
  return typeof stored === 'number' && stored > 0 ? stored : SUGGESTION_DEFAULTS.requestTimeoutMs
}

/** The checks of typo correction run on the same model. */
export function needsWarmModel({ forTypos }: { forTypos: boolean }): boolean {
  return areSuggestionsEnabled() || (forTypos && isCorrectionOn() && mayModelCorrect())
}

/** Stores the fields that are present, each within its bounds; the main switch is the service's. */
export function storeSuggestionConfig(patch: SuggestionConfigPatch): void {
  if (patch.modelId !== undefined) configSet('suggestionModelId', patch.modelId || null)
  for (const [field, { key, min, max }] of Object.entries(NUMBERS)) {
    const value = patch[field as NumberField]
    if (value !== undefined) configSet(key, clamp(value, min, max))
  }
  for (const [field, key] of Object.entries(SWITCHES)) {
    const value = patch[field as keyof typeof SWITCHES]
    if (value !== undefined) configSet(key, value === true)
  }
  if (patch.excludedApps !== undefined) configSet('inputExcludedApps', sanitizeExcludedApps(patch.excludedApps))
}

function clamp(value: unknown, min: number, max: number): number {
  const number = Number(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, Math.round(number))) : min
}

function sanitizeExcludedApps(list: readonly unknown[]): string[] {
  const names = list.map((name) => String(name).trim().slice(0, MAX_APP_NAME)).filter(Boolean)
  return [...new Set(names)].slice(0, MAX_EXCLUDED_APPS)
}
