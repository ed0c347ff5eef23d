import { causeOf } from '../../shared/errors.ts'
import type { SuggestionCorrection } from '../../shared/popups/payloads.ts'
import {
  isDuplicateCandidateText,
  rerankFilledCandidates,
  sameCandidateText,
  withRanks,
} from '../../shared/suggestions/candidate-list.ts'
import { applyCorrectionToContext, toSuggestionCorrectionFromPlan } from '../../shared/suggestions/correction.ts'
import { matchesSessionPrefix, SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'
import { predictPersonalContinuation } from '../../shared/typing/personal/ngram-model.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { normalizeRequestPrefix, normalizeSessionPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { TypoProposer } from '../correction/typo-correction-service.ts'
import { getLogger } from '../system/logger.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import { getPersonalNgramIndex } from '../typing/personal-ngram-index.ts'
import { type FirstCandidateResult, runFirstCandidateAttempts } from './first-candidate.ts'
import { findLocalSuggestions } from './local-memory.ts'
import { collectMemoryHints, provenanceOf, type SuggestionMemoryHints } from './memory-hints.ts'
import { buildSuggestionModelRequest, type ModelRequestInput, type SuggestionModelRequest } from './model-request.ts'
import { streamSuggestion, untilAborted } from './model-stream.ts'
import type { ModelWarmth } from './model-warmth.ts'
import type { GenerationRun, SuggestionBoard } from './suggestion-board.ts'
import type { SuggestionBudget } from './suggestion-budget.ts'
import { recordSession, updateCandidateCount } from './suggestion-history.ts'
import { readPolicyConfig, readRequestTimeout, resolveSuggestionModel } from './suggestion-settings.ts'

/** A model repeats itself at lower ones, because the user's text leads it so closely. */
const FREE_TEMPERATURE = 1
const PARTIAL_INTERVAL_MS = 120
const EMPTY_STEPS = 2

const log = getLogger('SuggestionService')

/** The text as it was read last, and when that came. */
export interface LatestText {
  context: TypedContext | null
  at: number
}

interface GeneratorParts {
  board: SuggestionBoard
  budget: SuggestionBudget
  warmth: ModelWarmth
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
  result: FirstCandidateResult
}

/** What the further suggestions go on with. */
interface Filling {
  /** With the correction applied. */
  context: TypedContext
  prefix: string
  memory: SuggestionMemoryHints
  prefersSpaced: boolean
}

/** Makes suggestions: the first as fast as can be, the others one after another behind it. */
export class SuggestionGenerator {
  /** The text that a model was asked to go on with last. */
  lastRequestedPrefix = ''
  /** A text on which the model had nothing to say; asking again would only flicker. */
  failedPrefix = ''
  lastLatencyMs: number | null = null
  typoProposer: TypoProposer | null = null
  readonly #parts: GeneratorParts

  constructor(parts: GeneratorParts) {
    this.#parts = parts
  }

  /** Resolves when the first suggestion is there, or won't come. */
  async generate(prefix: string, context: TypedContext): Promise<void> {
    const { board } = this.#parts
    if (board.run?.phase === 'first') {
      log.debug('제안 건너뜀: 이미 생성 중')
      return
    }
    const model = resolveSuggestionModel()
    if (!model) {
      if (this.publishLocalMemory(prefix, context)) return
      board.lastSkipReason = 'model-unavailable'
      board.emit('state-changed')
      return
    }
    const run: GenerationRun = { abort: new AbortController(), phase: 'first' }
    const sessionPrefix = normalizeSessionPrefix(prefix)
    const task: Task = { run, model, context, sessionPrefix, startedAt: Date.now() }
    this.lastRequestedPrefix = normalizeRequestPrefix(prefix)
    this.#begin(task)
    await this.#makeFirst(task)
  }

  /** Shows what the user wrote before, without a model; false when nothing fits. */
  publishLocalMemory(
    prefix: string,
    context: TypedContext,
    { startedAt = Date.now(), memory = null }: { startedAt?: number; memory?: SuggestionMemoryHints | null } = {},
  ): boolean {
    const generatedFor = normalizeSessionPrefix(prefix)
    const found = findLocalSuggestions(generatedFor, context, this.#parts.latest.context, memory)
    const [first] = found?.candidates ?? []
    if (!found || !first) return false
    const { candidates, hints } = found
    const { board } = this.#parts
    const candidateCount = candidates.length
    this.lastLatencyMs = Date.now() - startedAt
    board.endRun()
    board.open(context, {
      candidates,
      generatedFor,
      targetTotal: candidateCount,
      provenance: provenanceOf('local-memory', hints),
      recordId: recordSession(context, {
        prefix: generatedFor,
        text: first.text,
        candidateCount,
        model: 'local-memory',
        latencyMs: this.lastLatencyMs,
      }),
    })
    board.emit('state-changed')
    log.info(`로컬 기억 제안 ${candidateCount}개 생성`)
    return true
  }

  noteFailure(reason: string): void {
    if (!this.#parts.budget.noteFailure(Date.now())) return
    const seconds = SUGGESTION_DEFAULTS.failureCooldownMs / 1000
    log.warn(`제안 생성 연속 실패 (${reason}) — ${seconds}초 동안 요청을 쉰다 (모델이 다른 작업으로 바쁠 수 있음)`)
  }

  #begin({ run, context, sessionPrefix }: Task): void {
    const { board, budget } = this.#parts
    board.endRun()
    board.run = run
    budget.consume(Date.now())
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
    const limitMs = readRequestTimeout()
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
    const { board } = this.#parts
    const { run, model, context } = task
    const correction = await this.#proposeCorrection(context, signal)
    const corrected = correction ? applyCorrectionToContext(context, correction) : context
    const prefix = normalizeSessionPrefix(corrected.prefix)
    const hints = correction ? collectMemoryHints(prefix, corrected) : memory
    const request = this.#buildRequest({ model, prefix, context: corrected, memory: hints })
    let shownAt = 0
    const showPartial = (text: string) => {
      if (board.run !== run) return
      board.partialText = text
      if (!text || Date.now() - shownAt < PARTIAL_INTERVAL_MS) return
      shownAt = Date.now()
      board.emit('updated')
    }
    const result = await runFirstCandidateAttempts({
      request,
      initialTemperature: SUGGESTION_DEFAULTS.temperature,
      retryTemperature: FREE_TEMPERATURE,
      signal,
      stream: (attempt, temperature) =>
        this.#stream({ request: attempt, model, temperature, signal }, (raw) => showPartial(attempt.partial(raw))),
      diagnostics: { appName: context.appName, prefix: corrected.prefix, composing: context.isComposing },
      onRetry: () => showPartial(''),
    })
    return { memory: hints, correction, result }
  }

  /** An answer to a text that is no longer there is none. */
  #isCurrent({ sessionPrefix }: Task): boolean {
    const { board, budget, latest } = this.#parts
    const now = Date.now()
    if (latest.at > 0 && now - latest.at > SUGGESTION_DEFAULTS.resultMaxStalenessMs) {
      log.debug(`제안 결과 폐기 (문맥이 ${now - latest.at}ms 지났다)`)
      board.dismiss('stale')
      return false
    }
    if (latest.context && !matchesSessionPrefix(sessionPrefix, latest.context.prefix)) {
      log.debug('제안 결과 폐기 (요청 뒤 접두가 바뀌었다)')
      board.dismiss('stale')
      budget.relaxInterval(now)
      board.emit('state-changed')
      return false
    }
    return true
  }

  #publishFirst(task: Task, { memory, correction, result }: Prepared, candidate: SuggestionCandidate): void {
    const { board, budget } = this.#parts
    const { run, model, context, sessionPrefix, startedAt } = task
    const { maxCandidatesTotal } = SUGGESTION_DEFAULTS
    this.lastLatencyMs = Date.now() - startedAt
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
      recordId: recordSession(context, {
        prefix: sessionPrefix,
        text: candidate.text,
        candidateCount: 1,
        model,
        latencyMs: this.lastLatencyMs,
      }),
    })
    log.info(
      `제안 첫 후보 생성 (${this.lastLatencyMs}ms, model=${model}) — 최대 ${maxCandidatesTotal}개까지 순차로 채운다`,
    )
    void this.#fill(task, memory, result.spacedPreferred).catch((thrown: unknown) => {
      log.warn(`제안 채우기 루프 예외: ${causeOf(thrown)}`)
      if (board.run === run) this.#finish()
    })
  }

  #finish(): void {
    const { board } = this.#parts
    board.run = null
    board.emit('updated')
  }

  async #fill(task: Task, firstMemory: SuggestionMemoryHints, prefersSpaced: boolean): Promise<void> {
    const { board } = this.#parts
    const isCurrent = () => board.run === task.run
    const isLate = await this.#proposeLateCorrection(task)
    if (!isCurrent()) return
    const { correction } = board.session
    const context = correction ? applyCorrectionToContext(task.context, correction) : task.context
    const prefix = normalizeSessionPrefix(context.prefix)
    const memory = isLate ? collectMemoryHints(prefix, context) : firstMemory
    const filling: Filling = { context, prefix, memory, prefersSpaced }
    for (let empty = 0; isCurrent() && empty < EMPTY_STEPS; ) {
      if (board.session.candidates.length >= SUGGESTION_DEFAULTS.maxCandidatesTotal) break
      empty = (await this.#addOne(task.run, filling)) ? 0 : empty + 1
    }
    if (isCurrent()) this.#finish()
  }

  /** The thorough search takes a model, and would have kept the first suggestion waiting. True when it found one. */
  async #proposeLateCorrection({ run, context }: Task): Promise<boolean> {
    const { board, latest } = this.#parts
    if (board.session.correction || !this.typoProposer) return false
    const { signal } = run.abort
    const search = this.#proposeCorrection(context, signal, true)
    const correction = await untilAborted(search, signal).catch(() => null)
    if (!correction || board.run !== run || !latest.context?.prefix.endsWith(correction.from)) return false
    board.session.correction = correction
    board.show()
    return true
  }

  /** Costs no request of the budget. Whatever goes wrong is only a suggestion less. */
  async #addOne(run: GenerationRun, filling: Filling): Promise<boolean> {
    const { board } = this.#parts
    const model = resolveSuggestionModel()
    if (!model) return false
    const { context, prefix, memory, prefersSpaced } = filling
    const limit = new AbortController()
    const timer = setTimeout(() => limit.abort(), readRequestTimeout()).unref()
    const signal = AbortSignal.any([run.abort.signal, limit.signal])
    try {
      const avoidCandidates = board.session.candidates.map(({ text }) => text)
      const plain = this.#buildRequest({ model, prefix, context, memory, avoidCandidates })
      const request = (prefersSpaced && plain.spaced) || plain
      const raw = await untilAborted(this.#stream({ request, model, temperature: FREE_TEMPERATURE, signal }), signal)
      if (board.run !== run || signal.aborted) return false
      const { candidate, rejected } = request.parse(raw)
      if (!candidate) {
        if (rejected !== 'empty') log.debug(`제안 채우기 후보 버림 (${rejected?.split(':')[0]})`)
        return false
      }
      if (isDuplicateCandidateText(candidate.text, board.session.candidates)) return false
      this.#append(candidate, prefix, memory)
      return true
    } catch (thrown) {
      if (!signal.aborted) log.debug(`제안 채우기 요청 실패 — 조용히 다음으로 넘어간다: ${causeOf(thrown)}`)
      return false
    } finally {
      clearTimeout(timer)
    }
  }

  #append(candidate: SuggestionCandidate, prefix: string, memory: SuggestionMemoryHints): void {
    const { board } = this.#parts
    const { session } = board
    const all = withRanks([...session.candidates, candidate])
    // Once the user has moved, nothing may change its place.
    session.candidates =
      session.activeIndex === 0 ? rerankFilledCandidates(all, candidate.text, { prefix, ...memory }) : all
    log.debug(`제안 후보 추가 ${all.length}/${SUGGESTION_DEFAULTS.maxCandidatesTotal}`)
    board.show()
    if (session.recordId) updateCandidateCount(session.recordId, all.length)
  }

  /** Without an answer of the model: what the user's habits or earlier texts say, or a word that nothing came. */
  #giveUp({ context, sessionPrefix, startedAt }: Task, memory: SuggestionMemoryHints | null): void {
    const { board } = this.#parts
    const personal = board.session.candidates.find(({ source }) => source === 'personal')
    if (personal) {
      const { text } = personal
      const latencyMs = Date.now() - startedAt
      board.run = null
      board.partialText = ''
      board.lastSkipReason = 'generation-failed'
      board.session.candidates = withRanks([personal])
      board.session.activeIndex = 0
      board.session.targetTotal = 1
      board.session.recordId = recordSession(context, {
        prefix: sessionPrefix,
        text,
        candidateCount: 1,
        model: 'personal-ngram',
        latencyMs,
      })
      board.emit('updated')
    } else {
      if (this.publishLocalMemory(sessionPrefix, context, { startedAt, memory })) return
      board.dismiss('generation-failed')
    }
    board.emit('state-changed')
  }

  async #proposeCorrection(
    context: TypedContext,
    signal: AbortSignal,
    thorough = false,
  ): Promise<SuggestionCorrection | null> {
    try {
      const plan = await this.typoProposer?.propose(context, signal, { thorough })
      return toSuggestionCorrectionFromPlan(context.prefix, plan ?? null)
    } catch (thrown) {
      log.debug(`제안용 오타 교정 실패 — 교정 없이 제안한다: ${causeOf(thrown)}`)
      return null
    }
  }

  #buildRequest(input: Omit<ModelRequestInput, 'maxChars' | 'recentWrites'>): SuggestionModelRequest {
    const { windowHandle, appName, windowTitle } = input.context
    const now = Date.now()
    const recentWrites = getInputTelemetryService()
      .listRecentWrites({ windowHandle, appName, windowTitle })
      .map(({ text, at }) => ({ text, ageMs: now - at }))
    return buildSuggestionModelRequest({ ...input, maxChars: readPolicyConfig().maxChars, recentWrites })
  }

  #stream(
    call: { request: SuggestionModelRequest; model: string; temperature: number; signal: AbortSignal },
    onPartial?: (raw: string) => void,
  ): Promise<string> {
    const onPiece = (raw: string) => {
      this.#parts.warmth.noteWarm(call.model)
      onPartial?.(raw)
    }
    return streamSuggestion({ ...call, onPiece })
  }
}
