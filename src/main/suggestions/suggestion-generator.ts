import { causeOf } from '../../shared/errors.ts'
import type { SuggestionCorrection } from '../../shared/popups/payloads.ts'
import { sameCandidateText, withRanks } from '../../shared/suggestions/candidate-list.ts'
import { applyCorrectionToContext } from '../../shared/suggestions/correction.ts'
import {
  matchesSessionPrefix,
  SUGGESTION_DEFAULTS,
  shouldPersistSuggestionPrefix,
} from '../../shared/suggestions/policy.ts'
import { predictPersonalContinuation } from '../../shared/typing/personal/ngram-model.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { hidePrivateNumbers } from '../../shared/typing/text/private-numbers.ts'
import { normalizeRequestPrefix, normalizeSessionPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { mayLearn } from '../typing/observation-mode.ts'
import { getPersonalNgramIndex } from '../typing/personal-ngram-index.ts'
import { type FirstCandidateAttemptResult, runFirstCandidateAttempts } from './first-candidate.ts'
import { findLocalSuggestions } from './local-memory.ts'
import { collectMemoryHints, provenanceOf, type SuggestionMemoryHints } from './memory-hints.ts'
import type { ModelWarmTracker } from './model-warmth.ts'
import type { GenerationRun, LatestText, SuggestionBoard } from './suggestion-board.ts'
import type { SuggestionBudget } from './suggestion-budget.ts'
import { FILL_TEMPERATURE, SuggestionFilling } from './suggestion-filling.ts'
import type { SuggestionRepository } from './suggestion-history.ts'
import { type SuggestionModel, untilAborted } from './suggestion-model.ts'
import { readTimeoutMs, resolveModel } from './suggestion-settings.ts'

const PARTIAL_INTERVAL_MS = 120

const log = getLogger('SuggestionService')

interface GeneratorParts {
  board: SuggestionBoard
  budget: SuggestionBudget
  warmth: ModelWarmTracker
  source: SuggestionModel
  repository: SuggestionRepository
  latest: LatestText
}

/** What one generation is about. */
interface Task {
  run: GenerationRun
  model: string
  context: TypedContext
  /** The text before the caret for which suggestions are made. */
  sessionPrefix: string
  startedAt: number
}

interface Prepared {
  memory: SuggestionMemoryHints
  correction: SuggestionCorrection | null
  result: FirstCandidateAttemptResult
}

/** Makes suggestions: the first as fast as can be, the others one after another behind it. */
export class SuggestionGenerator {
  /** The text that a model was asked to go on with last. */
  lastRequestedPrefix = ''
  /** A text on which the model had nothing to say; asking again would only flicker. */
  failedPrefix = ''
  lastLatencyMs: number | null = null
  readonly #parts: GeneratorParts
  readonly #filling: SuggestionFilling

  constructor(parts: GeneratorParts) {
    this.#parts = parts
    this.#filling = new SuggestionFilling(parts)
  }

  /** Resolves when the first suggestion is there, or won't come. Never fails. */
  async generate(prefix: string, context: TypedContext): Promise<void> {
    try {
      await this.#generate(prefix, context)
    } catch (thrown) {
      log.warn(`제안 생성 파이프라인 예외: ${causeOf(thrown)}`)
      this.#parts.board.endRun()
    }
  }

  async #generate(prefix: string, context: TypedContext): Promise<void> {
    const { board, budget } = this.#parts
    if (board.run?.phase === 'first') {
      log.debug(`제안 건너뜀: 이미 생성 중 (${steadyNow() - budget.lastRequestAt}ms 경과)`)
      return
    }
    const model = resolveModel()
    if (!model) {
      if (this.publishLocalMemory(prefix, context)) return
      board.lastSkipReason = 'model-unavailable'
      board.emit('state-changed')
      return
    }
    const run: GenerationRun = { abort: new AbortController(), phase: 'first' }
    const sessionPrefix = normalizeSessionPrefix(prefix)
    const task: Task = { run, model, context, sessionPrefix, startedAt: steadyNow() }
    this.lastRequestedPrefix = normalizeRequestPrefix(prefix)
    this.#begin(task)
    await this.#makeFirst(task)
  }

  /** Shows what the user wrote before, without a model; false when nothing fits. */
  publishLocalMemory(
    prefix: string,
    context: TypedContext,
    { latencyMs = 0, memory = null }: { latencyMs?: number; memory?: SuggestionMemoryHints | null } = {},
  ): boolean {
    const generatedFor = normalizeSessionPrefix(prefix)
    const found = findLocalSuggestions(generatedFor, context, this.#parts.latest.context, memory)
    const [first] = found?.candidates ?? []
    if (!found || !first) return false
    const { candidates, hints } = found
    const { board } = this.#parts
    const candidateCount = candidates.length
    this.lastLatencyMs = latencyMs
    board.endRun()
    board.open(context, {
      candidates,
      generatedFor,
      targetTotal: candidateCount,
      provenance: provenanceOf('local-memory', hints),
      recordId: this.#record(context, generatedFor, {
        text: first.text,
        candidateCount,
        model: 'local-memory',
        latencyMs,
      }),
    })
    board.emit('state-changed')
    log.info(`로컬 기억 제안 ${candidateCount}개 생성`)
    return true
  }

  noteFailure(reason: string): void {
    if (!this.#parts.budget.noteFailure(steadyNow())) return
    const seconds = SUGGESTION_DEFAULTS.failureCooldownMs / 1000
    log.warn(`제안 생성 연속 실패 (${reason}) — ${seconds}초 동안 요청을 쉰다 (모델이 다른 작업으로 바쁠 수 있음)`)
  }

  #begin({ run, context, sessionPrefix }: Task): void {
    const { board, budget } = this.#parts
    board.endRun()
    board.run = run
    budget.consume(steadyNow())
    const personal = this.#personalCandidate(context)
    board.open(
      context,
      personal
        ? {
            candidates: [personal],
            generatedFor: sessionPrefix,
            targetTotal: SUGGESTION_DEFAULTS.maxCandidatesTotal,
            provenance: provenanceOf('local-memory', null),
          }
        : {},
    )
  }

  /** What the user's own habits make so likely that no model needs to be waited for. */
  #personalCandidate(context: TypedContext): SuggestionCandidate | null {
    const model = getPersonalNgramIndex().model()
    const prediction = model && predictPersonalContinuation(model, (this.#parts.latest.context ?? context).prefix)
    if (!prediction?.text.trim()) return null
    const { text, joint } = prediction
    return { text, rank: 0, source: 'personal', ...(joint === 'attach' && { joint }) }
  }

  async #makeFirst(task: Task): Promise<void> {
    const { board, warmth } = this.#parts
    const { run, model } = task
    const limit = new AbortController()
    const limitMs = readTimeoutMs()
    const timer = setTimeout(() => limit.abort(new Error(`timeout ${limitMs}ms`)), limitMs).unref()
    const signal = AbortSignal.any([run.abort.signal, limit.signal])
    let memory: SuggestionMemoryHints | null = null
    try {
      memory = collectMemoryHints(task.sessionPrefix, task.context)
      const prepared = await untilAborted(this.#prepare(task, memory, signal), signal)
      if (board.run !== run || !this.#isCurrent(task)) return
      const { candidate, rejected } = prepared.result.parsed
      this.failedPrefix = candidate ? '' : this.lastRequestedPrefix
      if (candidate) this.#publishFirst(task, prepared, candidate)
      else {
        log.info(`제안 후보가 비어 있음 (모델 출력 정제 후: ${rejected?.split(':')[0]})`)
        this.#giveUp(task, memory)
      }
    } catch (thrown) {
      if (board.run !== run) return
      // A model that was believed to be in memory and didn't answer has been unloaded.
      if (limit.signal.aborted) warmth.noteCold(model)
      const reason = causeOf(limit.signal.aborted ? limit.signal.reason : thrown)
      log.warn(`모델 제안 실패: ${reason}`)
      this.noteFailure(reason)
      this.#giveUp(task, memory)
    } finally {
      clearTimeout(timer)
    }
  }

  async #prepare(task: Task, memory: SuggestionMemoryHints, signal: AbortSignal): Promise<Prepared> {
    const { board, source } = this.#parts
    const { run, model, context } = task
    const correction = await source.proposeCorrection(context, signal)
    const corrected = correction ? applyCorrectionToContext(context, correction) : context
    const prefix = normalizeSessionPrefix(corrected.prefix)
    const hints = correction ? collectMemoryHints(prefix, corrected) : memory
    const request = source.buildRequest({ model, prefix, context: corrected, memory: hints })
    let shownAt = 0
    const showPartial = (text: string) => {
      if (board.run !== run) return
      board.partialText = text
      if (!text || steadyNow() - shownAt < PARTIAL_INTERVAL_MS) return
      shownAt = steadyNow()
      board.emit('updated')
    }
    const result = await runFirstCandidateAttempts({
      request,
      model,
      initialTemperature: SUGGESTION_DEFAULTS.temperature,
      retryTemperature: FILL_TEMPERATURE,
      signal,
      stream: source.stream,
      onPartial: showPartial,
      logger: log,
      diagnostics: { appName: context.appName, prefix: corrected.prefix, composing: context.isComposing },
      onRetry: () => showPartial(''),
    })
    return { memory: hints, correction, result }
  }

  /** An answer to a text that is no longer there is none. */
  #isCurrent({ sessionPrefix }: Task): boolean {
    const { board, budget, latest } = this.#parts
    const now = steadyNow()
    if (latest.at > 0 && now - latest.at > SUGGESTION_DEFAULTS.resultMaxStalenessMs) {
      log.debug(`제안 결과 폐기 (문맥이 ${now - latest.at}ms 지났다)`)
      board.dismiss('stale')
      return false
    }
    if (latest.context && !matchesSessionPrefix(sessionPrefix, latest.context.prefix)) {
      log.debug('제안 결과 폐기 (요청 뒤 접두가 바뀌었다)')
      board.dismiss('stale')
      budget.relaxInterval(now, SUGGESTION_DEFAULTS.minIntervalMs)
      board.emit('state-changed')
      return false
    }
    return true
  }

  #publishFirst(task: Task, { memory, correction, result }: Prepared, candidate: SuggestionCandidate): void {
    const { board, budget } = this.#parts
    const { run, model, context, sessionPrefix, startedAt } = task
    const { maxCandidatesTotal } = SUGGESTION_DEFAULTS
    this.lastLatencyMs = steadyNow() - startedAt
    budget.noteSuccess()
    run.phase = 'filling'
    const personal = board.session.candidates.find(({ source }) => source === 'personal')
    const isNew = personal !== undefined && !sameCandidateText(personal.text, candidate.text)
    board.open(context, {
      candidates: withRanks(isNew ? [personal, candidate] : [candidate]),
      generatedFor: sessionPrefix,
      targetTotal: maxCandidatesTotal,
      provenance: provenanceOf('local-model', memory),
      correction,
      recordId: this.#record(context, sessionPrefix, {
        text: candidate.text,
        candidateCount: 1,
        model,
        latencyMs: this.lastLatencyMs,
      }),
    })
    log.info(
      `제안 첫 후보 생성 (${this.lastLatencyMs}ms, model=${model}) — 최대 ${maxCandidatesTotal}개까지 순차로 채운다`,
    )
    void this.#filling.fill({ run, context, memory, spacedPreferred: result.spacedPreferred })
  }

  /** Without an answer of the model: what the user's habits or earlier texts say, or a word that nothing came. */
  #giveUp({ context, sessionPrefix, startedAt }: Task, memory: SuggestionMemoryHints | null): void {
    const { board } = this.#parts
    const latencyMs = steadyNow() - startedAt
    const personal = board.session.candidates.find(({ source }) => source === 'personal')
    if (personal) {
      const { text } = personal
      board.run = null
      board.partialText = ''
      board.lastSkipReason = 'generation-failed'
      board.session.candidates = withRanks([personal])
      board.session.activeIndex = 0
      board.session.targetTotal = 1
      board.session.recordId = this.#record(context, sessionPrefix, {
        text,
        candidateCount: 1,
        model: 'personal-ngram',
        latencyMs,
      })
      board.emit('updated')
    } else {
      if (this.publishLocalMemory(sessionPrefix, context, { latencyMs, memory })) return
      board.dismiss('generation-failed')
    }
    board.emit('state-changed')
  }

  #record(
    { appName, terminalMode }: TypedContext,
    prefix: string,
    shown: Omit<Parameters<SuggestionRepository['record']>[0], 'appName' | 'prefix'>,
  ): string | null {
    // What a terminal shows may hold secrets, whichever program it runs in.
    const mayKeep = !terminalMode && shouldPersistSuggestionPrefix({ learnTypedText: mayLearn(), appName })
    return this.#parts.repository.record({ ...shown, appName, prefix: mayKeep ? hidePrivateNumbers(prefix) : '' })
  }
}
