import { EventEmitter } from 'node:events'
import { BrowserWindow } from 'electron'
import {
  COMPOSING_IDLE_MULTIPLIER,
  decideInFlightGeneration,
  decideSuggestionStep,
  matchesSessionPrefix,
  SUGGESTION_DEFAULTS,
  type SuggestionOutcome,
  type SuggestionPolicyConfig,
  type SuggestionPolicyInput,
  type SuggestionSkipReason,
  type SuggestionStep,
} from '../../shared/suggestions/policy.ts'
import { resolveTerminalTypingContext, type TerminalPromptState } from '../../shared/suggestions/terminal-line.ts'
import { isTerminalApp } from '../../shared/typing/applications.ts'
import type { SuggestionHistoryItem, SuggestionState } from '../../shared/typing/suggestion-state.ts'
import { endsInPrivateNumber } from '../../shared/typing/text/private-numbers.ts'
import { normalizeRequestPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypoProposer } from '../correction/typo-correction-service.ts'
import { onDatabaseStale } from '../data/database.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { areSuggestionsEnabled, isCollecting, isCorrectionOn, mayLearn } from '../typing/observation-mode.ts'
import { ModelKeeper, WARM_UP_BACK_OFF_MS } from './model-keeper.ts'
import { type AcceptOptions, SuggestionAcceptance } from './suggestion-acceptance.ts'
import { type LatestText, SuggestionBoard } from './suggestion-board.ts'
import { SuggestionBudget } from './suggestion-budget.ts'
import { SuggestionGenerator } from './suggestion-generator.ts'
import { createSqliteSuggestionRepository } from './suggestion-history.ts'
import { SuggestionModel } from './suggestion-model.ts'
import { readPolicyConfig, readTimeoutMs, resolveModel } from './suggestion-settings.ts'

interface SuggestionEvents {
  /** What is to be seen changed. */
  updated: [state: SuggestionState]
  cleared: [event: { reason: SuggestionSkipReason }]
  'state-changed': [state: SuggestionState]
}

const log = getLogger('SuggestionService')

/** No model is to see that, and none could go on with it. */
function isTypingPrivately({ isPassword, isForCodes = false, prefix }: TypedContext): boolean {
  return isPassword || isForCodes || endsInPrivateNumber(prefix)
}

/** Offers to go on with what the user is writing, in whatever application, whenever they pause. */
export class SuggestionService extends EventEmitter<SuggestionEvents> {
  readonly #board = new SuggestionBoard()
  readonly #budget = new SuggestionBudget()
  readonly #repository = createSqliteSuggestionRepository()
  readonly #latest: LatestText = { context: null, at: 0 }
  readonly #keeper = new ModelKeeper({
    onStart: (isSeen) => {
      if (isSeen) this.#board.isWarmingUp = true
      this.#announceState()
    },
    onFailure: (message) => {
      this.#board.lastSkipReason = 'generation-failed'
      this.#generator.noteFailure(message)
    },
    onEnd: () => {
      const { isShowingWarmUp } = this.#board
      this.#board.endWarmUp()
      this.#announceState()
      const { context, at } = this.#latest
      // Whoever waits for it presses no key, however long it takes.
      if (isShowingWarmUp && context)
        this.handleTypingContext({ ...context, typedRecently: true, idleMs: context.idleMs + steadyNow() - at })
    },
  })
  readonly #source = new SuggestionModel(this.#keeper.warmth)
  readonly #generator = new SuggestionGenerator({
    board: this.#board,
    budget: this.#budget,
    warmth: this.#keeper.warmth,
    source: this.#source,
    repository: this.#repository,
    latest: this.#latest,
  })
  readonly #acceptance = new SuggestionAcceptance({
    board: this.#board,
    budget: this.#budget,
    generator: this.#generator,
    repository: this.#repository,
    latest: this.#latest,
    readField: async () => {
      const context = await getInputTelemetryService().readField()
      return context && this.#keep(context)
    },
  })
  /** What was suggested from one account's texts isn't for the next one. */
  readonly #leaveDatabase = onDatabaseStale(() => this.#forget('stale'))
  #terminalLine: TerminalPromptState = { lastPrompt: null, promptTyped: false }
  #lastInputs = ''
  /** The user asked for what is shown, from this program's own window. */
  #isOnDemand = false

  constructor() {
    super()
    this.#board.on('updated', () => this.emit('updated', this.getState()))
    this.#board.on('cleared', (event) => this.emit('cleared', event))
    this.#board.on('state-changed', () => this.emit('state-changed', this.getState()))
  }

  get isPresentationActive(): boolean {
    return this.#board.isPresenting
  }

  /** Whether the suggestion keys, and Escape, are meant for suggestions now. */
  get isOverlayOrCaptureActive(): boolean {
    return this.#board.isOnScreen || this.#board.isAccepting
  }

  setTypoProposer(proposer: TypoProposer | null): void {
    this.#source.typoProposer = proposer
  }

  /** The model for short checks, if it is in memory: they aren't worth loading one. */
  warmModel(): string | null {
    const model = resolveModel()
    return getLocalLLMService().isAvailable() && this.#keeper.warmth.isWarm(model, steadyNow()) ? model : null
  }

  handleTypingContext(input: TypedContext): void {
    if (!input.isEditable && BrowserWindow.getFocusedWindow()) {
      // Who looks in here may ask for a suggestion on what they wrote elsewhere.
      if (this.#board.isPresenting && !this.#isOnDemand) this.#board.dismiss('not-editable')
      return
    }
    this.#isOnDemand = false
    const now = steadyNow()
    const context = this.#keep(input)
    // The text that is going in is no typing.
    if (this.#board.isAccepting) return
    const config = readPolicyConfig()
    this.#logInputs(context)
    this.#abandonStaleGeneration(context.prefix)
    // It would come to lie on the lines that the user goes on to write.
    const { session, isShowingWarmUp } = this.#board
    if (isShowingWarmUp && !matchesSessionPrefix(session.generatedFor, context.prefix)) this.#board.dismiss('stale')
    this.#keeper.keepWarm(context, now, this.#board.run !== null)

    const model = resolveModel()
    const step = decideSuggestionStep({
      policy: this.#policyInput(context, config, now),
      sessionVisible: this.#board.isVisible,
      sessionPrefix: this.#board.session.generatedFor,
      coolingDown: this.#budget.isCoolingDown(now),
      userDismissedQuiet: this.#board.isQuiet(now),
      lastRequestedPrefix: this.#generator.lastRequestedPrefix,
      modelWarm: this.#keeper.warmth.isWarm(model, now),
      warmUpBackoff: this.#keeper.warmth.isBackingOff(model, now, WARM_UP_BACK_OFF_MS),
      modelStarting: this.#keeper.isStarting,
    })
    if (step.action === 'generate' && step.prefix === this.#generator.failedPrefix) {
      this.#board.lastSkipReason = 'unchanged'
      this.#board.clearPending()
      return
    }
    this.#showPresence(step, context, config, now)
    this.#execute(step, context)
  }

  /** At the user's own wish: without waiting for a pause, and whatever the limits say. */
  async requestNow(): Promise<SuggestionOutcome> {
    if (!areSuggestionsEnabled()) return this.#refuse('disabled')
    const { context } = this.#latest
    const isPrivate = context !== null && isTypingPrivately(context)
    if (!context?.available || !context.isEditable || isPrivate || context.hasSelection) {
      const reason = isPrivate ? 'password-field' : context?.hasSelection ? 'selection-active' : 'not-editable'
      if (this.#board.isPresenting) this.#board.dismiss(reason)
      return this.#refuse(reason)
    }
    if (context.caretReliable === false) return this.#refuse('caret-unknown')
    const prefix = normalizeRequestPrefix(context.prefix)
    if (!prefix) return this.#refuse('empty-prefix')
    this.#isOnDemand = true
    const isReady = this.#keeper.warmth.isWarm(resolveModel(), steadyNow())
    // Loading it may take longer than a suggestion may.
    if (!isReady && getLocalLLMService().isAvailable()) await this.#keeper.warmUp()
    this.#latest.at = steadyNow()
    await this.#generator.generate(prefix, { ...context, editedSinceFocus: true, typedRecently: true })
    if (this.#board.isVisible) return { ok: true }
    return { ok: false, reason: this.#board.lastSkipReason ?? 'generation-failed' }
  }

  accept(index?: number, options?: AcceptOptions): Promise<SuggestionOutcome> {
    return this.#acceptance.accept(index, options)
  }

  next(): SuggestionState {
    const { session, run } = this.#board
    const last = session.candidates.length - 1
    if (session.activeIndex < last) this.#board.move(session.activeIndex + 1)
    // Who waits at the end for the next one must not lose their place.
    else if (last > 0 && run?.phase !== 'filling') this.#board.move(0)
    return this.getState()
  }

  previous(): SuggestionState {
    const { candidates, activeIndex } = this.#board.session
    if (candidates.length > 1) this.#board.move((activeIndex || candidates.length) - 1)
    return this.getState()
  }

  dismiss(reason: SuggestionSkipReason = 'dismissed'): void {
    this.#board.dismiss(reason)
    if (reason === 'disabled') this.#keeper.cancel()
  }

  setEnabled(isEnabled: boolean): void {
    configSet('suggestionEnabled', isEnabled)
    if (!isEnabled) this.dismiss('disabled')
    else if (isCollecting()) void this.#keeper.warmUp()
    this.#announceState()
  }

  applyConfig(): void {
    if (!areSuggestionsEnabled()) this.dismiss('disabled')
    this.#announceState()
  }

  handleInputConsentChanged(): void {
    // They are offered only with it, and would go on at the next pause.
    if (!configGet('inputTelemetryEnabled')) configSet('suggestionEnabled', false)
    const isGiven = isCollecting()
    this.#forget(isGiven ? 'stale' : 'disabled')
    if (isGiven && areSuggestionsEnabled()) void this.#keeper.warmUp()
    this.#announceState()
  }

  handleModelChanged(): void {
    const model = resolveModel()
    if (!areSuggestionsEnabled() || !model || this.#keeper.warmth.isWarm(model, steadyNow())) return
    log.info(`제안 모델 변경 감지 (model=${model}) — 미리 워밍업한다`)
    void this.#keeper.warmUp()
  }

  getHistory(limit = 50): SuggestionHistoryItem[] {
    return this.#repository.list(limit)
  }

  dispose(): void {
    this.#leaveDatabase()
    this.dismiss('disabled')
    this.removeAllListeners()
  }

  getState(): SuggestionState {
    const board = this.#board
    const { candidates, activeIndex, targetTotal, provenance, correction } = board.session
    const now = steadyNow()
    const { triggerDelayMs, minPrefixChars, dailyBudget } = readPolicyConfig()
    return {
      enabled: areSuggestionsEnabled(),
      modelId: resolveModel(),
      modelAvailable: getLocalLLMService().isAvailable(),
      visible: board.isVisible,
      generating: board.run !== null || board.isPending,
      warmingUp: board.isWarmingUp,
      partialText: board.partialText || null,
      candidates: [...candidates],
      activeIndex,
      targetTotal,
      anchor: board.place?.anchor ?? null,
      anchorKind: board.place?.anchorKind ?? null,
      appName: board.place?.appName ?? null,
      updatedAt: now,
      lastSkipReason: board.lastSkipReason,
      requestsToday: this.#budget.requestsToday(now),
      coolingDown: this.#budget.isCoolingDown(now),
      dailyBudget,
      lastLatencyMs: this.#generator.lastLatencyMs,
      triggerDelayMs,
      minPrefixChars,
      requestTimeoutMs: readTimeoutMs(),
      notice: board.notice,
      learnTypedText: mayLearn(),
      telemetryEnabled: configGet('inputTelemetryEnabled'),
      overlayInteractive: configGet('suggestionOverlayInteractive'),
      typoAutoCorrect: isCorrectionOn(),
      provenance,
      correction,
    }
  }

  #forget(reason: SuggestionSkipReason): void {
    this.dismiss(reason)
    this.#latest.context = null
    this.#generator.lastRequestedPrefix = ''
  }

  #keep(input: TypedContext): TypedContext {
    const context = this.#toTypedLine(input)
    Object.assign(this.#latest, { context, at: steadyNow() })
    return context
  }

  #toTypedLine(input: TypedContext): TypedContext {
    if (!isTerminalApp(input.appName) && !input.terminalMode) return input
    const { context, nextState } = resolveTerminalTypingContext(input, this.#terminalLine)
    this.#terminalLine = nextState
    return context
  }

  #policyInput(context: TypedContext, config: SuggestionPolicyConfig, now: number): SuggestionPolicyInput {
    return {
      enabled: areSuggestionsEnabled(),
      modelAvailable: getLocalLLMService().isAvailable(),
      overlayVisible: this.#board.isPresenting,
      composing: context.isComposing,
      hasSelection: context.hasSelection,
      isPassword: isTypingPrivately(context),
      isEditable: context.isEditable,
      appName: context.appName,
      editedSinceFocus: context.editedSinceFocus,
      typedRecently: context.typedRecently,
      prefix: context.prefix,
      caretReliable: context.caretReliable !== false,
      idleMs: context.idleMs,
      ...this.#budget.snapshot(now),
      minIntervalMs: SUGGESTION_DEFAULTS.minIntervalMs,
      ...config,
    }
  }

  /** Its result would be dropped on arrival. */
  #abandonStaleGeneration(prefix: string): void {
    const { run, isVisible } = this.#board
    if (run?.phase !== 'first' || decideInFlightGeneration(this.#generator.lastRequestedPrefix, prefix) === 'keep')
      return
    this.#budget.refund()
    log.debug('제안 생성 취소 (stale) — 다음 정상 입력 문맥에서만 재평가')
    if (isVisible) this.#board.endRun()
    else this.#board.dismiss('stale')
  }

  /** Answers a pause before it is long enough to ask the model, when that is about to happen. */
  #showPresence(step: SuggestionStep, context: TypedContext, config: SuggestionPolicyConfig, now: number): void {
    if (step.action === 'generate') {
      // A correction may have moved the caret since, and what is on the screen stays where it is.
      const before = this.#board.place?.anchor
      this.#board.clearPending(before?.x !== context.anchor?.x || before?.y !== context.anchor?.y)
      return
    }
    const isWaiting = step.action === 'settle' && (step.reason === 'debounce' || step.reason === 'composing')
    const isPause = context.idleMs >= SUGGESTION_DEFAULTS.presenceDelayMs
    if (isWaiting && isPause && !this.#board.isPresenting && this.#willGenerateSoon(context, config, now)) {
      this.#board.showPending(context)
    } else this.#board.clearPending()
  }

  #willGenerateSoon(context: TypedContext, config: SuggestionPolicyConfig, now: number): boolean {
    const { failedPrefix, lastRequestedPrefix } = this.#generator
    const prefix = normalizeRequestPrefix(context.prefix)
    const isModelReady = this.#keeper.warmth.isWarm(resolveModel(), now)
    if (!isModelReady || this.#budget.isCoolingDown(now) || this.#board.isQuiet(now)) return false
    if (prefix === failedPrefix || prefix === lastRequestedPrefix) return false
    const { sinceLastRequestMs, requestsThisMinute, requestsToday } = this.#budget.snapshot(now)
    const untilGenerate = Math.max(0, config.triggerDelayMs * COMPOSING_IDLE_MULTIPLIER - context.idleMs)
    return (
      sinceLastRequestMs + untilGenerate >= SUGGESTION_DEFAULTS.minIntervalMs &&
      requestsThisMinute < config.maxRequestsPerMinute &&
      requestsToday < config.dailyBudget
    )
  }

  #execute(step: SuggestionStep, context: TypedContext): void {
    if (step.action === 'generate') {
      void this.#generator.generate(step.prefix, context)
      return
    }
    if (step.action === 'end-session') {
      log.debug('제안 닫음: 이어서 입력함 — 멈추면 새 문맥으로 다시 만든다')
      this.#board.dismiss(step.reason)
      this.#budget.relaxInterval(steadyNow(), SUGGESTION_DEFAULTS.minIntervalMs)
      this.#announceState()
      return
    }
    const { reason, tryLocalMemory, then } = step
    log.debug(`제안 보류: ${reason} (${then})`)
    this.#board.lastSkipReason = reason
    if (tryLocalMemory && this.#generator.publishLocalMemory(normalizeRequestPrefix(context.prefix), context)) return
    if (then === 'dismiss' && this.#board.isPresenting) this.#board.dismiss(reason)
    if (then === 'warm-up') void this.#keeper.warmUp()
    const isAwaited = then === 'warm-up' || then === 'show-warming'
    if (isAwaited && this.#keeper.isStarting) this.#board.showWarmUp(context, context.prefix)
    this.#announceState()
  }

  #refuse(reason: SuggestionSkipReason): SuggestionOutcome {
    this.#board.lastSkipReason = reason
    this.#announceState()
    return { ok: false, reason }
  }

  #logInputs(context: TypedContext): void {
    const { available, isEditable, isPassword, isComposing, editedSinceFocus, typedRecently, anchor } = context
    const inputs =
      `avail=${available} edit=${isEditable} pw=${isPassword} comp=${isComposing} edited=${editedSinceFocus} ` +
      `typed=${typedRecently} enabled=${areSuggestionsEnabled()} model=${getLocalLLMService().isAvailable()} ` +
      `anchor=${anchor ? 'yes' : 'no'}`
    if (inputs === this.#lastInputs) return
    this.#lastInputs = inputs
    log.info(
      `제안 판단 입력: ${inputs} prefixLen=${context.prefix.length} idle=${context.idleMs}ms app=${context.appName ?? '-'}`,
    )
  }

  #announceState(): void {
    this.emit('state-changed', this.getState())
  }
}

let service: SuggestionService | undefined
export function getSuggestionService(): SuggestionService {
  service ??= new SuggestionService()
  return service
}
