import { EventEmitter } from 'node:events'
import { app } from 'electron'
import {
  planTypoReplacement,
  rebaseTypoReplacementPlan,
  type TypoReplacementPlan,
} from '../../shared/correction/replacement-plan.ts'
import { mergeTypoCorrections, type TypoCorrection } from '../../shared/correction/typo-correction.ts'
import { causeOf } from '../../shared/errors.ts'
import { HANGUL_SYLLABLE } from '../../shared/hangul/jamo.ts'
import { isEchoed } from '../../shared/suggestions/terminal-line.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { isCorrectionOn, mayModelCorrect } from '../typing/observation-mode.ts'
import { CheckedRegion, regionOf } from './checked-region.ts'
import { CorrectedWords } from './corrected-words.ts'
import {
  type CorrectionSelection,
  endsWithBoundary,
  isSmallAddition,
  LAYOUT_TRAILING_MIN_IDLE_MS,
  selectTrailingCorrections,
  spanFor,
  withinSpan,
} from './correction-selection.ts'
import { ignoreWord, readIgnoredWords } from './ignored-words.ts'
import { askModelForTypos, type ModelGeneration } from './model-typo-check.ts'
import { type ReplacementTyping, typeReplacement, untouchedSince } from './replacement-typing.ts'
import { RevertWatch } from './revert-watch.ts'
import { SeenText } from './seen-text.ts'
import {
  isReadable,
  isTerminal,
  isWorthModelCheck,
  LAYOUT_BOUNDARY_MIN_IDLE_MS,
  leastIdle,
  leastThoroughIdle,
} from './typing-moment.ts'
import type { Examination } from './typo-rules.ts'
import { type TypoRulesAccess, TypoRulesClient } from './typo-rules-client.ts'

export interface TypoProposer {
  /** Null when there is nothing to mend, or the signal was aborted. */
  propose(
    context: TypedContext,
    signal: AbortSignal,
    options?: { thorough?: boolean },
  ): Promise<TypoReplacementPlan | null>
}

/** Everything that typo correction reaches outside itself; start-up fills it in. */
export interface TypoCorrectionDeps extends ModelGeneration, ReplacementTyping {
  recentTexts(): { text: string; count: number }[]
  /** Null unless the model would answer at once. */
  warmModel(): string | null
}

interface TypoCorrectionEvents {
  settled: [event: { context: TypedContext }]
  corrected: [event: { corrections: TypoCorrection[]; appName: string | null }]
  reverted: [event: { word: string }]
}

/** "correcting" and "checking" keep the text from others until it is settled. */
type TypoHandling = 'pass' | 'correcting' | 'checking'

interface PendingTypoCheck {
  abort: AbortController
  prefix: string
  /** The newest reading of the same text. */
  context: TypedContext
  latestKeyAt: number
}

const MOST_TRIES = 5
const MAX_MODEL_DELETE_CHARS = 18
const MODEL_CHECK_TIMEOUT_MS = 2500
const PROPOSAL_CHECK_TIMEOUT_MS = 1500
const OWN_WORDS_TTL_MS = 60_000
/** Of these some were typed by the user just now. */
const LAST_CHARS = 10

const log = getLogger('TypoCorrectionService')

/** Mends the last words before the caret while the user types, in whatever application. */
export class TypoCorrectionService extends EventEmitter<TypoCorrectionEvents> implements TypoProposer {
  readonly #ports: TypoCorrectionDeps
  readonly #rules: TypoRulesAccess
  readonly #reverts = new RevertWatch()
  readonly #corrected = new CorrectedWords()
  readonly #seen = new SeenText()
  readonly #checked = new CheckedRegion()
  #isApplying = false
  /** Since the last key. */
  #tries = { lastKeyAt: 0, count: 0 }
  #check: PendingTypoCheck | null = null
  #hasWrittenKorean = false
  #ownWordsAt = 0

  constructor(ports: TypoCorrectionDeps, rules: TypoRulesAccess = new TypoRulesClient()) {
    super()
    this.#ports = ports
    this.#rules = rules
  }

  get checking(): boolean {
    return this.#check !== null
  }

  isEnabled(): boolean {
    return isCorrectionOn()
  }

  /** The dictionaries take seconds to read on a busy machine, in which the first slips would stay. */
  warmUp(): void {
    if (this.isEnabled()) this.#rules.prepare(isKoreanUser())
  }

  /** Decides whether the text is worth a look; what follows then runs by itself. */
  handleTypingContext(context: TypedContext): TypoHandling {
    this.#learnFromRevert(context)
    this.#seen.follow(context)
    if (this.#isApplying) return 'correcting'
    const isEligible = this.#isEligible(context)
    if (this.#check) {
      if (isEligible && this.#joinCheck(this.#check, context)) return 'checking'
      this.#cancelCheck()
    }
    return isEligible && this.#startCheck(context) ? 'checking' : 'pass'
  }

  async propose(
    context: TypedContext,
    signal: AbortSignal,
    { thorough = false }: { thorough?: boolean } = {},
  ): Promise<TypoReplacementPlan | null> {
    const { prefix } = context
    const region = regionOf(prefix)
    if (!this.isEnabled() || !isReadable(context) || isTerminal(context) || !region.trim()) return null
    const { corrections, isSuspicious, hints } = await this.#examine(context)
    const isAsked =
      !this.#checked.has(region) && (isSuspicious || (thorough && isWorthModelCheck(region, isSuspicious)))
    const model = isAsked ? this.#warmModel() : null
    let fromModel: TypoCorrection[] = []
    if (model) {
      const either = AbortSignal.any([signal, AbortSignal.timeout(PROPOSAL_CHECK_TIMEOUT_MS)])
      try {
        fromModel = await this.#askModel(model, prefix, hints, either)
        if (fromModel.length === 0 && !either.aborted) this.#checked.noteExamined(region)
      } catch (thrown) {
        if (!either.aborted) log.debug(`제안용 오타 검사 실패: ${causeOf(thrown)}`)
      }
    }
    if (signal.aborted) return null
    const plan = planTypoReplacement(prefix, mergeTypoCorrections(fromModel, corrections))
    if (plan) log.info(`제안에 오타 교정 ${describe(plan, context)}`)
    return plan
  }

  /** Whether dictionaries have them, in any language. */
  async areWords(words: string[]): Promise<boolean[]> {
    this.#hasWrittenKorean ||= words.some((word) => HANGUL_SYLLABLE.test(word))
    this.#prepareRules()
    try {
      return await this.#rules.ask('areWritten', words)
    } finally {
      // Nobody else needs the dictionaries then, and they take much memory.
      if (!this.isEnabled()) this.#rules.forget()
    }
  }

  /** For someone who deletes what they typed. */
  forgetTexts(): void {
    this.#cancelCheck()
    this.#rules.forget()
    this.#reverts.end()
    this.#corrected.forget()
    this.#seen.forget()
    this.#checked.forget()
  }

  dispose(): void {
    this.#cancelCheck()
    this.#rules.dispose()
    this.removeAllListeners()
  }

  #isEligible(context: TypedContext): boolean {
    return (
      this.isEnabled() &&
      isReadable(context) &&
      (!isTerminal(context) || isEchoed(context)) &&
      context.vimMode !== 'normal' &&
      context.caretReliable !== false &&
      !context.isBehind &&
      context.editedSinceFocus &&
      context.typedRecently
    )
  }

  /** False when there is nothing to look at. */
  #startCheck(context: TypedContext): boolean {
    if (!this.#isWorthChecking(context)) return false
    const { prefix } = context
    const latestKeyAt = this.#ports.lastKeyAt()
    const check = { abort: new AbortController(), prefix, context, latestKeyAt }
    this.#check = check
    void this.#runCheck(check)
    return true
  }

  #joinCheck(check: PendingTypoCheck, context: TypedContext): boolean {
    const { prefix, idleMs, isComposing } = context
    const isWordFinished = !isComposing && idleMs >= LAYOUT_BOUNDARY_MIN_IDLE_MS
    const isSame = prefix === check.prefix
    const isExtended =
      prefix.startsWith(check.prefix) && isSmallAddition(prefix.slice(check.prefix.length), isWordFinished)
    if (!isSame && !isExtended) return false
    check.context = context
    check.latestKeyAt = this.#ports.lastKeyAt()
    return true
  }

  #cancelCheck(): void {
    this.#check?.abort.abort()
    this.#check = null
  }

  #isWorthChecking(context: TypedContext): boolean {
    const { prefix, idleMs } = context
    const region = regionOf(prefix)
    this.#checked.follow(region, context.windowHandle)
    const isBoundary = endsWithBoundary(prefix)
    const isVimCommand = context.vimMode === 'command' || prefix.trimStart().startsWith(':')
    if (idleMs < leastIdle(isBoundary, isVimCommand) || !region.trim() || this.#checked.has(region)) return false
    return !isTerminal(context) || isBoundary || isVimCommand || !/[가-힣]$/.test(prefix)
  }

  #readOwnTexts(): { text: string; count: number }[] {
    try {
      return this.#ports.recentTexts()
    } catch {
      return []
    }
  }

  #prepareRules(): void {
    const isNew = this.#rules.prepare(this.#hasWrittenKorean || isKoreanUser())
    if (!isNew && steadyNow() - this.#ownWordsAt < OWN_WORDS_TTL_MS) return
    this.#ownWordsAt = steadyNow()
    this.#rules.ask('learnOwnWords', this.#readOwnTexts()).catch(() => {})
  }

  #examine(context: TypedContext): Promise<Examination> {
    const { prefix, typedRecently, editedSinceFocus } = context
    this.#hasWrittenKorean ||= typedRecently && editedSinceFocus && HANGUL_SYLLABLE.test(prefix.slice(-LAST_CHARS))
    this.#prepareRules()
    return this.#rules.ask('examine', prefix, {
      includeTrailingToken: true,
      ignoredWords: readIgnoredWords(),
      terminalMode: isTerminal(context),
      corrected: this.#corrected.in(context),
    })
  }

  async #runCheck(check: PendingTypoCheck): Promise<void> {
    const { prefix, abort } = check
    try {
      const selection = await this.#findCorrections(check)
      const plan = selection && planTypoReplacement(prefix, selection.corrections)
      if (!plan || abort.signal.aborted) return
      const { context, latestKeyAt } = check
      const rebased = rebaseTypoReplacementPlan(plan, prefix, context.prefix, selection.limit)
      const isLonger = context.prefix !== prefix
      // Who has stopped meanwhile gets all words mended at once.
      if (!rebased || (isLonger && context.idleMs >= LAYOUT_TRAILING_MIN_IDLE_MS)) return
      this.#check = null
      await this.#apply(rebased, context, latestKeyAt)
      if (isLonger) this.#checked.forget()
    } catch (thrown) {
      if (!abort.signal.aborted) log.debug(`오타 검사 실패: ${causeOf(thrown)}`)
    } finally {
      if (this.#check === check) {
        this.#check = null
        const { context } = check
        // Nobody has looked at what was written meanwhile, and it may have been the last.
        const goesOn = context.prefix !== prefix && this.#startCheck(context)
        if (!goesOn) this.emit('settled', { context })
      }
    }
  }

  async #findCorrections(check: PendingTypoCheck): Promise<CorrectionSelection | null> {
    const { prefix, abort, context } = check
    const { isComposing } = context
    const { corrections, isSuspicious, hints } = await this.#examine(context)
    // The first words wait for the dictionaries, and have long been finished then.
    const idleMs = Math.max(context.idleMs, check.context.idleMs)
    const isThorough =
      !isTerminal(context) && idleMs >= leastThoroughIdle(endsWithBoundary(prefix), isComposing, isSuspicious)
    const isSettled = idleMs >= LAYOUT_TRAILING_MIN_IDLE_MS
    const limit = spanFor(idleMs)
    const unseen = corrections.filter((each) => this.#seen.isUnseen(each) && (isThorough || each.source === 'layout'))
    const selection = selectTrailingCorrections(prefix, unseen, limit)
    // Behind an emoji, or too far back, nothing can be replaced.
    const replaceable = unseen.filter((each) => planTypoReplacement(prefix, [each]))
    if (isThorough && isSettled && replaceable.length > 0) return { corrections: replaceable, limit }
    // Who stops now gets all words mended at once; afterwards those further back would count as seen and left.
    if (!isSettled && replaceable.length > selection.corrections.length) return null
    if (selection.corrections.length > 0 || !isThorough) return selection
    if (replaceable.length > 0) return null
    if (isSettled) this.#seen.leave(prefix)

    const region = regionOf(prefix)
    const model = isWorthModelCheck(region, isSuspicious) ? this.#warmModel() : null
    if (!model || abort.signal.aborted) return null
    this.#checked.noteExamined(region)
    const timer = setTimeout(() => abort.abort(), MODEL_CHECK_TIMEOUT_MS).unref()
    try {
      const found = await this.#askModel(model, prefix, hints, abort.signal)
      const limit = MAX_MODEL_DELETE_CHARS
      return { corrections: withinSpan(prefix, found, limit), limit }
    } finally {
      clearTimeout(timer)
    }
  }

  async #askModel(model: string, prefix: string, hints: string[], signal: AbortSignal): Promise<TypoCorrection[]> {
    const answer = await askModelForTypos(this.#ports, { model, prefix, hints, signal })
    return answer === null ? [] : this.#rules.ask('readModelAnswer', prefix, answer, readIgnoredWords())
  }

  /** Types the plan unless the user has touched anything since the text was read. */
  async #apply(plan: TypoReplacementPlan, context: TypedContext, keyAtDecision: number): Promise<void> {
    const isUntouched = untouchedSince(this.#ports, context, keyAtDecision)
    const canApply = () => this.isEnabled() && isUntouched()
    if (!canApply()) {
      log.debug('오타 교정 취소: 입력 또는 포커스가 변경됐다')
      this.#tryAgain()
      return
    }
    this.#isApplying = true
    try {
      if (await typeReplacement(this.#ports, plan, context, canApply)) {
        this.#remember(plan, context)
        return
      }
      log.warn('오타 교정 삽입 실패')
    } catch (thrown) {
      log.warn(`오타 교정 예외: ${causeOf(thrown)}`)
    } finally {
      this.#isApplying = false
    }
    this.#tryAgain()
  }

  /** A busy program may take it some time after the last key. */
  #tryAgain(): void {
    this.#checked.forget()
    const lastKeyAt = this.#ports.lastKeyAt()
    this.#tries = { lastKeyAt, count: lastKeyAt === this.#tries.lastKeyAt ? this.#tries.count + 1 : 1 }
    if (this.#tries.count < MOST_TRIES) this.#ports.readAgain()
  }

  #remember(plan: TypoReplacementPlan, context: TypedContext): void {
    const { prefix, windowHandle, appName } = context
    const { corrections, insertText, deleteCount } = plan
    const prefixBefore = prefix.slice(0, prefix.length - deleteCount)
    const corrected = prefixBefore + insertText
    this.#seen.note(corrected)
    this.#checked.noteCorrected(regionOf(prefix), regionOf(corrected))
    this.#corrected.note(plan, context)
    this.#reverts.follow({
      corrections,
      completedAt: steadyNow(),
      tailLength: insertText.length,
      prefixLength: corrected.length,
      prefixBefore,
      windowHandle: windowHandle ?? null,
    })
    log.info(`오타 교정 ${describe(plan, { appName })}`)
    this.emit('corrected', { corrections, appName })
  }

  #learnFromRevert(context: TypedContext): void {
    // A message was sent, and the next one may begin with the same slip.
    if (context.available && !context.prefix) {
      this.#reverts.end()
      this.#checked.forget()
    }
    const word = this.#reverts.findRevertedWord(context)
    if (word === null) return
    ignoreWord(word)
    log.info('오타 교정을 사용자가 되돌림 — 그 단어는 앞으로 고치지 않는다')
    this.emit('reverted', { word })
  }

  #warmModel(): string | null {
    return mayModelCorrect() ? this.#ports.warmModel() : null
  }
}

function isKoreanUser(): boolean {
  return [configGet('language'), ...app.getPreferredSystemLanguages()].some((language) => /^ko\b/i.test(language))
}

function describe({ corrections }: TypoReplacementPlan, { appName }: Pick<TypedContext, 'appName'>): string {
  const sources = [...new Set(corrections.map(({ source }) => source))].join(',')
  return `${corrections.length}건 (${sources}, app=${appName ?? '-'})`
}

let service: TypoCorrectionService | undefined

export function initTypoCorrectionService(ports: TypoCorrectionDeps): TypoCorrectionService {
  service?.dispose()
  service = new TypoCorrectionService(ports)
  return service
}
