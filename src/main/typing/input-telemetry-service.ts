import { EventEmitter } from 'node:events'
import { causeOf } from '../../shared/errors.ts'
import { isAppExcluded, isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import type {
  InputActivityEvent,
  InputInsightsSummary,
  InputPrivacyReceipt,
  InputTelemetryState,
  LearnedTextSource,
  PersonalPhraseEntry,
} from '../../shared/typing/input-telemetry.ts'
import { TerminalKeystrokeTracker } from '../../shared/typing/terminal/keystroke-tracker.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { onDatabaseStale } from '../data/database.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { configGet, configSet, onConfigChanged } from '../settings/config-service.ts'
import { acquireGlobalInputHook } from '../system/global-input-hook.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { ActivityCounter } from './activity-counter.ts'
import { AnnouncedKeys } from './announced-keys.ts'
import { FieldReader } from './field-reader.ts'
import { ForegroundWatch } from './foreground-watch.ts'
import { createHandState } from './hand-state.ts'
import { deleteInputData, deletePhrase, readPrivacyReceipt } from './input-data-deletion.ts'
import { InputWatch } from './input-watch.ts'
import { readInsightsSummary } from './insights-summary.ts'
import { findContinuationHints, learnText, listPhrases } from './learned-texts.ts'
import { isCollecting, isObservationWanted, mayLearn } from './observation-mode.ts'
import { ReadingSchedule } from './reading-schedule.ts'
import { type RecentWriteEntry, RecentWritesBuffer, type WriteSurface } from './recent-writes-buffer.ts'
import { pruneInputData } from './retention.ts'
import { TypedTextLearner } from './typed-text-learner.ts'

interface InputTelemetryEvents {
  'typed-context': [context: TypedContext]
  'state-changed': [state: InputTelemetryState]
  activity: [activity: InputActivityEvent]
  /** The user changed to an application in which nothing may be read, while a suggestion was shown. */
  'excluded-app': []
  /** Whoever remembers typed text forgets it now. */
  'texts-deleted': []
}

const FLUSH_INTERVAL_MS = 5000
const SAMPLE_INTERVAL_MS = 800
const SAMPLE_ACTIVE_WINDOW_MS = 5000
const PRUNE_INTERVAL_MS = 6 * 3_600_000
/** Not while the program starts. */
const FIRST_PRUNE_MS = 20_000

const DECIDE_WHAT_IS_READ: readonly string[] = [
  'inputExcludedApps',
  'inputTelemetryEnabled',
  'inputLearnTypedText',
  'suggestionEnabled',
]

const log = getLogger('InputTelemetryService')

/**
 * Watches what the user types, in whatever application, for those who help with it. Counting needs the
 * user's consent, learning another; passwords and excluded applications are never read.
 */
export class InputTelemetryService extends EventEmitter<InputTelemetryEvents> {
  readonly #hands = createHandState()
  readonly #foreground = new ForegroundWatch(this.#hands)
  readonly #activity = new ActivityCounter()
  readonly #announcedKeys = new AnnouncedKeys()
  readonly #recentWrites = new RecentWritesBuffer()
  readonly #terminal = new TerminalKeystrokeTracker()
  readonly #schedule = new ReadingSchedule(() => void this.#read(), this.#terminal)
  readonly #learner = new TypedTextLearner(
    () => this.#foreground.current,
    (typed) => {
      if (isCollecting()) this.#activity.add(this.#foreground.current.appName, typed)
    },
  )
  readonly #reader = new FieldReader({
    hands: this.#hands,
    foreground: this.#foreground,
    announcedKeys: this.#announcedKeys,
    terminal: this.#terminal,
    learner: this.#learner,
    recentWrites: this.#recentWrites,
    isRunning: () => this.isRunning,
  })
  readonly #input = new InputWatch({
    hands: this.#hands,
    foreground: this.#foreground,
    announcedKeys: this.#announcedKeys,
    terminal: this.#terminal,
    activity: this.#activity,
    schedule: this.#schedule,
    field: this.#reader.field,
    isSuggestionShown: () => this.#isSuggestionShown,
  })
  #releaseHook: (() => void) | null = null
  #isSuggestionShown = false
  #lastContext: TypedContext | null = null
  #sampler: NodeJS.Timeout | undefined
  #flusher: NodeJS.Timeout | undefined
  #pruner: NodeJS.Timeout | undefined
  readonly #subscriptions = [
    onDatabaseStale(() => this.#leaveDatabase()),
    onAccountScopeChanged(() => this.#pruneSoon()),
    // Else what was typed during an exclusion, or before the consent, would pass for new text afterwards.
    onConfigChanged(({ key }) => {
      if (!DECIDE_WHAT_IS_READ.includes(key)) return
      this.#forgetField()
      this.#recentWrites.clear()
    }),
  ]

  get isRunning(): boolean {
    return this.#releaseHook !== null
  }

  /** What was last told of a field. */
  get lastContext(): TypedContext | null {
    return this.#lastContext
  }

  get lastKeyAt(): number {
    return this.#hands.lastKeyAt
  }

  get lastClickAt(): number {
    return this.#hands.lastClickAt
  }

  /** Whoever acts on a context compares it first: a higher one means that the user went on. */
  get inputRevision(): number {
    return this.#hands.revision
  }

  /** The focused field as it is now, for whoever is about to change it; null while the user goes on. */
  async readField(): Promise<TypedContext | null> {
    return this.isRunning ? this.#reader.read() : null
  }

  start(): void {
    // What was kept before has its end, whether or not anything is observed now.
    if (!this.#pruner) this.#pruneSoon()
    if (!isObservationWanted()) {
      log.info('입력 텔레메트리 비활성 (설정 또는 일시정지)')
      return
    }
    if (this.isRunning) return
    this.#input.start()
    try {
      this.#releaseHook = acquireGlobalInputHook()
    } catch (thrown) {
      this.#input.stop()
      log.error(`입력 텔레메트리 시작 실패: ${causeOf(thrown)}`)
      return
    }
    this.#hands.revision += 1
    this.#syncCollection()
    this.#sampler = setInterval(() => this.#sample(), SAMPLE_INTERVAL_MS).unref()
    log.info(
      isCollecting()
        ? '입력 텔레메트리 시작 (키/마우스 집계)'
        : '입력 문맥 관찰 시작 (자동 한영·오타 교정 기본 활성, 텔레메트리 저장 없음)',
    )
    this.#announceState()
  }

  stop(): void {
    this.#hands.revision += 1
    this.#recentWrites.clear()
    this.setSuggestionPresentationActive(false)
    if (!this.#releaseHook) return
    this.#input.stop()
    this.#releaseHook()
    this.#releaseHook = null
    clearInterval(this.#flusher)
    clearInterval(this.#sampler)
    this.#flusher = undefined
    this.#schedule.cancelAll()
    this.#terminal.reset()
    this.#learner.flush()
    this.flushNow()
    this.#forgetField()
    log.info('입력 텔레메트리 중지')
    this.#announceState()
  }

  /** After any change of the settings that it follows. */
  applyConfig(): void {
    const isWanted = isObservationWanted()
    if (isWanted && !this.isRunning) this.start()
    else if (!isWanted && this.isRunning) this.stop()
    else if (this.isRunning) this.#syncCollection()
    this.#announceState()
  }

  dispose(): void {
    this.stop()
    clearTimeout(this.#pruner)
    for (const release of this.#subscriptions.splice(0)) release()
    this.removeAllListeners()
  }

  /** For keys that the program sends itself: they are neither counted nor taken for typing. */
  expectProgrammaticKeys(count: number, lifetimeMs = 3000): void {
    this.#announcedKeys.announce(count, lifetimeMs)
    if (count > 0) this.#hands.mayBeComposing = false
  }

  /**
   * The same for text; a mended one counts as typed, in place of what it mends. Answers how to take it back when the
   * insertion failed.
   */
  expectProgrammaticInsert(text: string, options?: { isMend: boolean }): () => void {
    return this.#learner.expectedInserts.announce(text, options)
  }

  applyProgrammaticReplacement(deleteCount: number, insertText: string, baseLength?: number): void {
    this.#hands.revision += 1
    this.#hands.mayBeComposing = false
    this.#terminal.applyReplacement(deleteCount, insertText, baseLength)
    this.#reader.expectReplacement(deleteCount, insertText)
    // Not every text comes by keys, and the next suggestion goes on from it.
    this.#schedule.afterKey(this.#foreground.current.appName)
  }

  /** For a change that the field didn't take. The user may press no key that would ask for it again. */
  readAgain(): void {
    this.#schedule.again()
  }

  currentTerminalPrefixLength(): number {
    return this.#terminal.currentPrefix().length
  }

  setSuggestionPresentationActive(isActive: boolean): void {
    this.#isSuggestionShown = isActive
    if (!isActive) this.#schedule.cancel('mouse')
  }

  /** The texts just sent from the same window, oldest first. */
  listRecentWrites(surface: WriteSurface, limit = 4): RecentWriteEntry[] {
    return this.#recentWrites.listFor(surface, steadyNow(), limit)
  }

  /** Learns now what has been typed so far. */
  flushPendingLearning(): void {
    this.#learner.flush()
  }

  /** Learns a text that didn't come from the keyboard: dictated, or accepted as a suggestion. */
  recordExternalText(text: string, { appName = null, windowTitle = null, source }: ExternalTextMeta): void {
    if (mayLearn() && !configGet('inputTelemetryPaused')) learnText(text, { appName, windowTitle, source })
  }

  flushNow(): void {
    if (!isCollecting()) this.#activity.drop()
    else if (this.#activity.flush()) {
      this.emit('activity', { totals: this.#activity.totals, appName: this.#foreground.current.appName })
    }
  }

  getState(): InputTelemetryState {
    const { appName, windowTitle } = this.#foreground.current
    const reader = getUiaContextService()
    const excludedApps = [...configGet('inputExcludedApps')]
    const lastSnapshot = this.#reader.lastSummary
    // Who looks at this has the program's own window in front.
    const lastRead = lastSnapshot?.appName ?? null
    return {
      enabled: configGet('inputTelemetryEnabled'),
      paused: configGet('inputTelemetryPaused'),
      running: this.isRunning,
      learnTypedText: mayLearn(),
      excludedApps,
      appName,
      windowTitle,
      bridgeReason: reader.lastReason,
      bridgeAvailable: reader.isAvailable(),
      lastSnapshotAt: reader.lastSuccessAt,
      lastSnapshot,
      exclusionRecommendation: isAppExcluded(lastRead, excludedApps)
        ? null
        : this.#reader.readability.recommend(lastRead),
    }
  }

  getSummary(days = 7): InputInsightsSummary {
    return readInsightsSummary(days)
  }

  getPrivacyReceipt(): InputPrivacyReceipt {
    return readPrivacyReceipt()
  }

  listPhrases(limit = 100): PersonalPhraseEntry[] {
    return listPhrases(limit)
  }

  findContinuationHints(prefixTail: string, limit = 3, options: { appName?: string } = {}): string[] {
    return findContinuationHints(prefixTail, limit, options)
  }

  deletePhrase(id: string): boolean {
    this.#recentWrites.clear()
    this.emit('texts-deleted')
    return deletePhrase(id)
  }

  /** Everything that was counted and learned, in the database and in memory. */
  clearAll(): void {
    this.#learner.discard()
    this.#forgetField()
    this.#recentWrites.clear()
    this.#activity.reset()
    this.#reader.readability.clear()
    this.emit('texts-deleted')
    deleteInputData()
  }

  setPaused(isPaused: boolean): void {
    configSet('inputTelemetryPaused', isPaused)
    this.applyConfig()
  }

  /** Without consent nothing stays that was collected with it. */
  setEnabled(isEnabled: boolean): void {
    configSet('inputTelemetryEnabled', isEnabled)
    try {
      if (!isEnabled) {
        configSet('inputLearnTypedText', false)
        this.clearAll()
      }
    } finally {
      this.applyConfig()
    }
  }

  async #read(): Promise<void> {
    if (!this.isRunning) return
    try {
      await this.#readAndTell()
    } catch (thrown) {
      // Whoever fails on a context must not end the program.
      log.error(`입력 문맥 처리 실패: ${causeOf(thrown)}`)
    }
  }

  async #readAndTell(): Promise<void> {
    const context = await this.#reader.read()
    if (this.#isSuggestionShown && this.#foreground.isExcluded) this.emit('excluded-app')
    // Several askers share a reading; it is told once.
    if (!context || context === this.#lastContext) return
    this.#lastContext = context
    this.#schedule.settle(context)
    this.emit('typed-context', context)
    this.#announceState()
  }

  /** Notices what no key tells of: a pause that wasn't read, or a field that changes below a suggestion. */
  #sample(): void {
    const idle = steadyNow() - this.#hands.lastKeyAt
    if (idle < 1000) return
    if (!this.#isSuggestionShown) {
      const context = this.#lastContext
      const isRead = context?.available && !this.#reader.mayBeBehind && context.capturedAt >= this.#hands.lastKeyAt
      const isTerminal = context?.terminalMode || isTerminalOrDeveloperSurface(this.#foreground.current.appName)
      if (isRead || isTerminal || idle > SAMPLE_ACTIVE_WINDOW_MS) return
    }
    void this.#read()
  }

  #syncCollection(): void {
    const isOn = isCollecting()
    this.#input.countPointer(isOn)
    if (isOn) this.#flusher ??= setInterval(() => this.flushNow(), FLUSH_INTERVAL_MS).unref()
    else {
      clearInterval(this.#flusher)
      this.#flusher = undefined
      this.#activity.drop()
    }
  }

  /** What was typed belongs to the account that is being left, and nothing of it to the next one. */
  #leaveDatabase(): void {
    this.#learner.flush()
    this.flushNow()
    this.#forgetField()
    this.#activity.drop()
    this.#recentWrites.clear()
  }

  /** The next reading of any field is only a beginning. */
  #forgetField(): void {
    this.#learner.forgetField()
    this.#hands.unreadKeys = 0
  }

  #pruneSoon(): void {
    clearTimeout(this.#pruner)
    const prune = () => {
      void pruneInputData()
      this.#pruner = setTimeout(prune, PRUNE_INTERVAL_MS).unref()
    }
    this.#pruner = setTimeout(prune, FIRST_PRUNE_MS).unref()
  }

  #announceState(): void {
    this.emit('state-changed', this.getState())
  }
}

interface ExternalTextMeta {
  appName?: string | null
  windowTitle?: string | null
  source: LearnedTextSource
}

let service: InputTelemetryService | undefined

export function getInputTelemetryService(): InputTelemetryService {
  service ??= new InputTelemetryService()
  return service
}
