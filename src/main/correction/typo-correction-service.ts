import { EventEmitter } from 'node:events'
import { detectJamoNoise, hasSuspiciousTypo } from '../../shared/correction/jamo-noise.ts'
import {
  planTypoReplacement,
  rebaseTypoReplacementPlan,
  type TypoReplacementPlan,
} from '../../shared/correction/replacement-plan.ts'
import { typoRegionStart } from '../../shared/correction/text-surroundings.ts'
import { mergeTypoCorrections, type TypoCorrection } from '../../shared/correction/typo-correction.ts'
import { detectTypos } from '../../shared/correction/typo-detection.ts'
import { causeOf } from '../../shared/errors.ts'
import { isEchoed } from '../../shared/suggestions/terminal-line.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import {
  endsWithBoundary,
  isSmallAddition,
  LAYOUT_TRAILING_MIN_IDLE_MS,
  selectTrailingCorrections,
  spanFor,
  withinSpan,
} from './correction-selection.ts'
import { ignoreWord, readIgnoredWords } from './ignored-words.ts'
import { KnownWords } from './known-words.ts'
import { askModelForTypos, type ModelGeneration } from './model-typo-check.ts'
import { type ReplacementTyping, typeReplacement, untouchedSince } from './replacement-typing.ts'
import { RevertWatch } from './revert-watch.ts'
import {
  detectSafeJamoNoise,
  isReadable,
  isTerminal,
  isWorthModelCheck,
  LAYOUT_BOUNDARY_MIN_IDLE_MS,
  leastIdle,
  leastThoroughIdle,
} from './typing-moment.ts'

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
export type TypoHandling = 'pass' | 'correcting' | 'checking'

interface PendingTypoCheck {
  abort: AbortController
  prefix: string
  /** The newest reading of the same text. */
  context: TypedContext
  latestKeyAt: number
}

const MAX_MODEL_DELETE_CHARS = 18
const MODEL_CHECK_TIMEOUT_MS = 2500
const PROPOSAL_CHECK_TIMEOUT_MS = 1500
/** The dictionary takes a moment to load, which must not fall into a pause of the user. */
const WARM_UP_DELAY_MS = 4000

const log = getLogger('TypoCorrectionService')
const regionOf = (prefix: string) => prefix.slice(typoRegionStart(prefix))

/** Mends the last words before the caret while the user types, in whatever application. */
export class TypoCorrectionService extends EventEmitter<TypoCorrectionEvents> implements TypoProposer {
  readonly #ports: TypoCorrectionDeps
  readonly #words: KnownWords
  readonly #reverts = new RevertWatch()
  #isApplying = false
  #check: PendingTypoCheck | null = null
  /** As it read when it was examined, and as it reads since it was corrected. */
  #lastCheckedRegion = ''
  #lastPostRegion = ''
  #lastWindow: number | null = null

  constructor(ports: TypoCorrectionDeps) {
    super()
    this.#ports = ports
    this.#words = new KnownWords(() => ports.recentTexts())
  }

  get checking(): boolean {
    return this.#check !== null
  }

  isEnabled(): boolean {
    return configGet('typoAutoCorrectEnabled') !== false
  }

  /** Decides at once; corrections and model checks then run by themselves. */
  handleTypingContext(
    context: TypedContext,
    { layoutOnly = false, trailingWordOnly = false }: { layoutOnly?: boolean; trailingWordOnly?: boolean } = {},
  ): TypoHandling {
    this.#learnFromRevert(context)
    if (this.#isApplying) return 'correcting'
    const isEligible = this.#isEligible(context)
    if (this.#check) {
      if (isEligible && this.#joinCheck(this.#check, context)) return 'checking'
      this.#cancelCheck()
    }
    return isEligible ? this.#decide(context, layoutOnly, trailingWordOnly) : 'pass'
  }

  async propose(
    context: TypedContext,
    signal: AbortSignal,
    { thorough = false }: { thorough?: boolean } = {},
  ): Promise<TypoReplacementPlan | null> {
    const { prefix } = context
    const region = regionOf(prefix)
    if (!this.isEnabled() || !isReadable(context) || isTerminal(context) || !region.trim()) return null
    const ignoredWords = readIgnoredWords()
    const { latin, known } = this.#words.get()
    const certain = mergeTypoCorrections(
      detectTypos(prefix, { includeTrailingToken: true, ignoredWords, vocabulary: latin }),
      detectJamoNoise(prefix, { ignoredWords }),
    )
    const isAsked = !this.#isChecked(region) && (hasSuspiciousTypo(region) || (thorough && isWorthModelCheck(region)))
    const model = isAsked ? this.#warmModel() : null
    let fromModel: TypoCorrection[] = []
    if (model) {
      const deadline = deadlineAfter(PROPOSAL_CHECK_TIMEOUT_MS)
      const either = AbortSignal.any([signal, deadline.signal])
      try {
        fromModel = await askModelForTypos(this.#ports, {
          model,
          prefix,
          signal: either,
          ignoredWords,
          knownWords: known,
        })
        if (fromModel.length === 0 && !either.aborted) this.#lastCheckedRegion = region
      } catch (thrown) {
        if (!either.aborted) log.debug(`제안용 오타 검사 실패: ${causeOf(thrown)}`)
      } finally {
        deadline.clear()
      }
    }
    if (signal.aborted) return null
    const plan = planTypoReplacement(prefix, mergeTypoCorrections(fromModel, certain))
    if (plan) log.info(`제안에 오타 교정 ${describe(plan, context)}`)
    return plan
  }

  dispose(): void {
    this.#cancelCheck()
    this.removeAllListeners()
  }

  #isEligible(context: TypedContext): boolean {
    return (
      this.isEnabled() &&
      isReadable(context) &&
      (!isTerminal(context) || isEchoed(context)) &&
      context.vimMode !== 'normal' &&
      context.caretReliable !== false &&
      context.editedSinceFocus &&
      context.typedRecently
    )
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

  #decide(context: TypedContext, layoutOnly: boolean, trailingWordOnly: boolean): TypoHandling {
    const { prefix, idleMs, isComposing } = context
    const region = regionOf(prefix)
    // The same words in another window are other words.
    if (!this.#isChecked(region) || context.windowHandle !== this.#lastWindow) {
      this.#lastCheckedRegion = ''
      this.#lastPostRegion = ''
    }
    this.#lastWindow = context.windowHandle
    const isBoundary = endsWithBoundary(prefix)
    const isVimCommand = context.vimMode === 'command' || prefix.trimStart().startsWith(':')
    if (idleMs < leastIdle(isBoundary, isVimCommand) || !region.trim() || this.#isChecked(region)) return 'pass'
    const inTerminal = isTerminal(context)
    if (inTerminal && !isBoundary && !isVimCommand && /[가-힣]$/.test(prefix)) return 'pass'

    const isThorough = !layoutOnly && !inTerminal && idleMs >= leastThoroughIdle(isBoundary, isComposing, region)
    const ignoredWords = readIgnoredWords()
    const { latin, known } = this.#words.get()
    const keyAtDecision = this.#ports.lastKeyAt()
    const span = spanFor(idleMs, trailingWordOnly)
    const detected = detectTypos(prefix, {
      includeTrailingToken: true,
      ignoredWords,
      vocabulary: latin,
      layoutOnly: !isThorough,
      terminalMode: inTerminal,
    })
    const selection = trailingWordOnly
      ? selectTrailingCorrections(prefix, detected, span)
      : { corrections: withinSpan(prefix, detected, span), limit: span, isDeferred: false }
    if (selection.isDeferred && idleMs < LAYOUT_TRAILING_MIN_IDLE_MS) return 'pass'

    let { corrections } = selection
    if (!trailingWordOnly && !inTerminal && (isThorough || corrections.length > 0)) {
      const strayJamo = detectJamoNoise(prefix, { ignoredWords }).filter(({ from, to }) => !to && /[ \t]$/.test(from))
      corrections = mergeTypoCorrections(corrections, withinSpan(prefix, strayJamo, span))
    }
    const apply = (plan: TypoReplacementPlan | null, limit: number): boolean => {
      if (!plan || plan.deleteCount > limit) return false
      this.#lastCheckedRegion = region
      void this.#apply(plan, context, keyAtDecision)
      return true
    }
    if (apply(planTypoReplacement(prefix, corrections), selection.limit)) return 'correcting'
    if (!isThorough) return 'pass'

    const isWorthAsking = isWorthModelCheck(region)
    const model = this.#warmModel()
    if (model && isWorthAsking) {
      this.#lastCheckedRegion = region
      const check = { abort: new AbortController(), prefix, context, latestKeyAt: keyAtDecision }
      this.#check = check
      void this.#runModelCheck(check, model, ignoredWords, known)
      return 'checking'
    }
    const noise = withinSpan(prefix, detectSafeJamoNoise(prefix, ignoredWords), MAX_MODEL_DELETE_CHARS)
    if (apply(planTypoReplacement(prefix, noise), MAX_MODEL_DELETE_CHARS)) return 'correcting'
    // A model that is only cold now may be asked about the same text later.
    if (!trailingWordOnly && (!isWorthAsking || !mayAskModel())) this.#lastCheckedRegion = region
    return 'pass'
  }

  async #runModelCheck(
    check: PendingTypoCheck,
    model: string,
    ignoredWords: readonly string[],
    knownWords: ReadonlySet<string>,
  ): Promise<void> {
    const { prefix, abort } = check
    const { signal } = abort
    const timer = setTimeout(() => abort.abort(), MODEL_CHECK_TIMEOUT_MS).unref()
    try {
      const fromModel = await askModelForTypos(this.#ports, { model, prefix, signal, ignoredWords, knownWords })
      if (signal.aborted || this.#check !== check) return
      const found = mergeTypoCorrections(fromModel, detectSafeJamoNoise(prefix, ignoredWords))
      const plan = planTypoReplacement(prefix, withinSpan(prefix, found, MAX_MODEL_DELETE_CHARS))
      const { context, latestKeyAt } = check
      const rebased = plan && rebaseTypoReplacementPlan(plan, prefix, context.prefix, MAX_MODEL_DELETE_CHARS)
      if (!rebased) return
      this.#check = null
      await this.#apply(rebased, context, latestKeyAt)
    } catch (thrown) {
      if (!signal.aborted) log.debug(`모델 오타 검사 실패: ${causeOf(thrown)}`)
    } finally {
      clearTimeout(timer)
      if (this.#check === check) {
        this.#check = null
        this.emit('settled', { context: check.context })
      }
    }
  }

  /** Types the plan unless the user has touched anything since the text was read. */
  async #apply(plan: TypoReplacementPlan, context: TypedContext, keyAtDecision: number): Promise<void> {
    const isUntouched = untouchedSince(this.#ports, context, keyAtDecision)
    const canApply = () => this.isEnabled() && isUntouched()
    const region = regionOf(context.prefix)
    if (!canApply()) {
      this.#forgetRegion(region)
      log.debug('오타 교정 취소: 입력 또는 포커스가 변경됐다')
      return
    }
    this.#isApplying = true
    try {
      if (await typeReplacement(this.#ports, plan, context, canApply)) {
        this.#remember(plan, context)
        return
      }
      this.#forgetRegion(region)
      log.warn('오타 교정 삽입 실패')
    } catch (thrown) {
      this.#lastCheckedRegion = ''
      log.warn(`오타 교정 예외: ${causeOf(thrown)}`)
    } finally {
      this.#isApplying = false
    }
  }

  #remember(plan: TypoReplacementPlan, { prefix, windowHandle, appName }: TypedContext): void {
    const { corrections, insertText, deleteCount } = plan
    const prefixBefore = prefix.slice(0, prefix.length - deleteCount)
    const corrected = prefixBefore + insertText
    this.#lastCheckedRegion = regionOf(prefix)
    this.#lastPostRegion = regionOf(corrected)
    this.#reverts.follow({
      corrections,
      completedAt: Date.now(),
      tailLength: insertText.length,
      prefixLength: corrected.length,
      prefixBefore,
      windowHandle: windowHandle ?? null,
    })
    log.info(`오타 교정 ${describe(plan, { appName })}`)
    this.emit('corrected', { corrections, appName })
  }

  #learnFromRevert(context: TypedContext): void {
    const word = this.#reverts.findRevertedWord(context)
    if (word === null) return
    ignoreWord(word)
    log.info('오타 교정을 사용자가 되돌림 — 그 단어는 앞으로 고치지 않는다')
    this.emit('reverted', { word })
  }

  #isChecked(region: string): boolean {
    return region === this.#lastCheckedRegion || (this.#lastPostRegion !== '' && region === this.#lastPostRegion)
  }

  #forgetRegion(region: string): void {
    if (this.#lastCheckedRegion === region) this.#lastCheckedRegion = ''
    if (this.#lastPostRegion === region) this.#lastPostRegion = ''
  }

  #warmModel(): string | null {
    return mayAskModel() ? this.#ports.warmModel() : null
  }
}

function mayAskModel(): boolean {
  return configGet('typoAutoCorrectUseModel') !== false
}

function describe({ corrections }: TypoReplacementPlan, { appName }: Pick<TypedContext, 'appName'>): string {
  const sources = [...new Set(corrections.map(({ source }) => source))].join(',')
  return `${corrections.length}건 (${sources}, app=${appName ?? '-'})`
}

function deadlineAfter(milliseconds: number): { signal: AbortSignal; clear(): void } {
  const abort = new AbortController()
  const timer = setTimeout(() => abort.abort(), milliseconds).unref()
  return { signal: abort.signal, clear: () => clearTimeout(timer) }
}

let service: TypoCorrectionService | undefined

export function initTypoCorrectionService(ports: TypoCorrectionDeps): TypoCorrectionService {
  service?.dispose()
  service = new TypoCorrectionService(ports)
  setTimeout(() => detectTypos('ㅗ디ㅐ dkssud '), WARM_UP_DELAY_MS).unref()
  return service
}
