import { isAppExcluded, shouldLearnFromApp } from '../typing/applications.ts'
import { normalizeRequestPrefix, normalizeSessionPrefix } from '../typing/text/writing-context.ts'
import { MAX_CANDIDATE_CHARS } from './candidate-text.ts'

/** Times in milliseconds. */
export const SUGGESTION_DEFAULTS = {
  triggerDelayMs: 600,
  minTriggerDelayMs: 500,
  minPrefixChars: 8,
  /** Between two requests to the model. */
  minIntervalMs: 1200,
  maxRequestsPerMinute: 20,
  dailyBudget: 500,
  requestTimeoutMs: 8000,
  /** The pause after which a placeholder may say that a suggestion is coming. */
  presenceDelayMs: 350,
  presenceMaxMs: 3000,
  /** At once, from what the user wrote before. */
  maxCandidates: 3,
  /** One after another, from the model. */
  maxCandidatesTotal: 12,
  maxOutputTokens: 64,
  temperature: 0.3,
  visibleTtlMs: 45_000,
  resultMaxStalenessMs: 6000,
  userDismissQuietMs: 10_000,
  failureCooldownThreshold: 2,
  failureCooldownMs: 60_000,
} as const

/** An open composition gets more time: its last syllable may still change. */
export const COMPOSING_IDLE_MULTIPLIER = 1.2
const MOST_REQUESTS_PER_MINUTE = 30

/** Why nothing is suggested, or why a suggestion went away. */
export type SuggestionSkipReason =
  | 'disabled'
  | 'password-field'
  | 'selection-active'
  | 'not-editable'
  | 'excluded-app'
  | 'caret-unknown'
  | 'not-typing'
  | 'already-visible'
  | 'empty-prefix'
  | 'address-input'
  | 'prefix-too-short'
  | 'composing'
  | 'debounce'
  | 'model-unavailable'
  | 'rate-limited'
  | 'budget-exhausted'
  | 'stale'
  | 'cooldown'
  | 'unchanged'
  | 'generation-failed'
  | 'dismissed'
  | 'accepted'

/** How a wish for a suggestion, or the acceptance of one, ended. */
export type SuggestionOutcome = { ok: true } | { ok: false; reason: SuggestionSkipReason }

export interface SuggestionPolicyConfig {
  triggerDelayMs: number
  minPrefixChars: number
  maxRequestsPerMinute: number
  dailyBudget: number
  maxCandidates: number
  maxChars: number
  excludedApps: readonly string[]
}

/** Settings as they are stored, which may be anything. */
export function normalizeSuggestionPolicyConfig(stored: {
  triggerDelayMs?: unknown
  minPrefixChars?: unknown
  maxRequestsPerMinute?: unknown
  dailyBudget?: unknown
  excludedApps?: unknown
}): SuggestionPolicyConfig {
  const defaults = SUGGESTION_DEFAULTS
  const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' && value ? value : otherwise)
  return {
    triggerDelayMs: Math.max(defaults.minTriggerDelayMs, numberOr(stored.triggerDelayMs, defaults.triggerDelayMs)),
    minPrefixChars: numberOr(stored.minPrefixChars, defaults.minPrefixChars),
    maxRequestsPerMinute: Math.min(
      MOST_REQUESTS_PER_MINUTE,
      numberOr(stored.maxRequestsPerMinute, defaults.maxRequestsPerMinute),
    ),
    dailyBudget: numberOr(stored.dailyBudget, defaults.dailyBudget),
    maxCandidates: defaults.maxCandidates,
    maxChars: MAX_CANDIDATE_CHARS,
    excludedApps: Array.isArray(stored.excludedApps) ? [...stored.excludedApps] : [],
  }
}

export interface SuggestionPolicyInput extends Omit<SuggestionPolicyConfig, 'maxCandidates' | 'maxChars'> {
  enabled: boolean
  modelAvailable: boolean
  /** Something is shown; the early placeholder doesn't count. */
  overlayVisible: boolean
  composing: boolean
  hasSelection: boolean
  isPassword: boolean
  isEditable: boolean
  appName: string | null
  editedSinceFocus: boolean
  typedRecently: boolean
  /** The text before the caret, as it was read. */
  prefix: string
  caretReliable: boolean
  idleMs: number
  sinceLastRequestMs: number
  requestsThisMinute: number
  requestsToday: number
  minIntervalMs: number
}

/** "clear" takes away what is shown, "skip" leaves it. */
type SuggestionDecision =
  { action: 'clear' | 'skip'; reason: SuggestionSkipReason } | { action: 'request'; prefix: string }

const clear = (reason: SuggestionSkipReason): SuggestionDecision => ({ action: 'clear', reason })
const skip = (reason: SuggestionSkipReason): SuggestionDecision => ({ action: 'skip', reason })

/** Whether a model may be asked to go on with this text now. The first test that fails gives the reason. */
export function decideSuggestion(input: SuggestionPolicyInput): SuggestionDecision {
  const { overlayVisible, composing } = input
  if (!input.enabled) return clear('disabled')
  if (input.isPassword) return clear('password-field')
  if (input.hasSelection) return clear('selection-active')
  if (!input.isEditable) return clear('not-editable')
  if (isAppExcluded(input.appName, input.excludedApps)) return clear('excluded-app')
  if (!input.caretReliable) return clear('caret-unknown')
  if (!input.editedSinceFocus || !input.typedRecently) {
    return overlayVisible ? skip('already-visible') : clear('not-typing')
  }
  const prefix = normalizeRequestPrefix(input.prefix)
  if (!prefix) return clear('empty-prefix')
  if (isAddressInput(input.prefix)) return clear('address-input')
  if (prefix.length < input.minPrefixChars) return clear('prefix-too-short')
  if (overlayVisible) return skip('already-visible')
  const neededIdle = input.triggerDelayMs * (composing ? COMPOSING_IDLE_MULTIPLIER : 1)
  if (input.idleMs < neededIdle) return skip(composing ? 'composing' : 'debounce')
  if (!input.modelAvailable) return skip('model-unavailable')
  if (input.sinceLastRequestMs < input.minIntervalMs) return skip('rate-limited')
  if (input.requestsThisMinute >= input.maxRequestsPerMinute) return skip('rate-limited')
  if (input.requestsToday >= input.dailyBudget) return skip('budget-exhausted')
  return { action: 'request', prefix }
}

/** Whether what the user wrote before may answer: that needs no model, and replaces what is shown. */
function mayUseLocalMemory(input: SuggestionPolicyInput): boolean {
  return decideSuggestion({ ...input, modelAvailable: true, overlayVisible: false }).action === 'request'
}

interface SuggestionStepInput {
  policy: SuggestionPolicyInput
  /** Suggestions are shown, made for this text. */
  sessionVisible: boolean
  sessionPrefix: string
  coolingDown: boolean
  userDismissedQuiet: boolean
  lastRequestedPrefix: string
  modelWarm: boolean
  warmUpBackoff: boolean
  modelStarting: boolean
}

type WhatFollows = 'record' | 'dismiss' | 'warm-up' | 'show-warming'

export type SuggestionStep =
  | { action: 'end-session'; reason: 'stale' }
  | { action: 'settle'; reason: SuggestionSkipReason; tryLocalMemory: boolean; then: WhatFollows }
  | { action: 'generate'; prefix: string }

/** What to do about one reading of the text. The order of the tests matters, and stands here alone. */
export function decideSuggestionStep(input: SuggestionStepInput): SuggestionStep {
  const { policy, lastRequestedPrefix } = input
  const settle = (reason: SuggestionSkipReason, then: WhatFollows, tryLocalMemory = false): SuggestionStep => ({
    action: 'settle',
    reason,
    tryLocalMemory,
    then,
  })
  if (input.sessionVisible && !matchesSessionPrefix(input.sessionPrefix, policy.prefix)) {
    return { action: 'end-session', reason: 'stale' }
  }
  if (input.coolingDown) {
    const decision = decideSuggestion({ ...policy, modelAvailable: true })
    const isShown = decision.action === 'skip' && decision.reason === 'already-visible'
    return isShown ? settle('cooldown', 'record') : settle('cooldown', 'dismiss', mayUseLocalMemory(policy))
  }
  if (input.userDismissedQuiet) return settle('cooldown', 'record')

  const decision = decideSuggestion(policy)
  if (decision.action === 'request') {
    if (input.modelWarm) return { action: 'generate', prefix: decision.prefix }
    return input.warmUpBackoff
      ? settle('generation-failed', 'record', mayUseLocalMemory(policy))
      : settle('model-unavailable', 'warm-up', mayUseLocalMemory(policy))
  }
  if (decision.action === 'clear') return settle(decision.reason, 'dismiss')
  if (lastRequestedPrefix && lastRequestedPrefix === normalizeRequestPrefix(policy.prefix)) {
    return settle('unchanged', 'record')
  }
  if (decision.reason !== 'model-unavailable') return settle(decision.reason, 'record')
  return settle(decision.reason, input.modelStarting ? 'show-warming' : 'record', mayUseLocalMemory(policy))
}

/** Whether suggestions for one text still fit another: an input method may have changed its last syllable. */
export function matchesSessionPrefix(generatedFor: string, current: string): boolean {
  const made = normalizeSessionPrefix(generatedFor)
  const now = normalizeSessionPrefix(current)
  return made === now || (made !== '' && made.length === now.length && made.slice(0, -1) === now.slice(0, -1))
}

/** An answer to a text that has grown meanwhile would be dropped on arrival. */
export function decideInFlightGeneration(requestedPrefix: string, currentPrefix: string): 'keep' | 'stale' {
  return matchesSessionPrefix(requestedPrefix, currentPrefix) ? 'keep' : 'stale'
}

/** Whether the history of suggestions may hold the text that they went on with. */
export function shouldPersistSuggestionPrefix(where: { learnTypedText: boolean; appName: string | null }): boolean {
  return where.learnTypedText && shouldLearnFromApp(where.appName)
}

const DOMAIN_HEAD = /^[a-z\d-]+(?:\.[a-z\d-]+)+(?:[/?#:]|$)/i

/** An address or a path is being typed, where a sentence doesn't fit. */
export function isAddressInput(prefix: string): boolean {
  const [token = ''] = /\S*$/.exec(prefix.slice(-2000)) ?? []
  if (token.length < 4) return false
  return (
    /^(?:https?:\/\/|www\.|file:)/i.test(token) ||
    token.includes('://') ||
    (DOMAIN_HEAD.test(token) && /\.[a-z]{2}/i.test(token)) ||
    /^(?:[a-z]:[\\/]|\.{0,2}\/)/i.test(token) ||
    /[?&][\w.-]+=/.test(token)
  )
}
