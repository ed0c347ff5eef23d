import {
  normalizeSuggestionPolicyConfig,
  SUGGESTION_DEFAULTS,
  type SuggestionPolicyConfig,
} from '../../shared/suggestions/policy.ts'
import { configGet } from '../settings/config-service.ts'
import { areSuggestionsEnabled, isCorrectionOn, mayModelCorrect } from '../typing/observation-mode.ts'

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

export function resolveSuggestionModel(): string | null {
  return configGet('suggestionModelId') || configGet('llmModelId') || null
}

export function readRequestTimeout(): number {
  const stored: unknown = configGet('suggestionRequestTimeoutMs')
  return typeof stored === 'number' && stored > 0 ? stored : SUGGESTION_DEFAULTS.requestTimeoutMs
}

/** The checks of typo correction run on the same model. */
export function needsWarmModel({ forTypos }: { forTypos: boolean }): boolean {
  return areSuggestionsEnabled() || (forTypos && isCorrectionOn() && mayModelCorrect())
}
