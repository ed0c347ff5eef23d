import { causeOf } from '../../shared/errors.ts'
import { isDuplicateCandidateText, rerankFilledCandidates, withRanks } from '../../shared/suggestions/candidate-list.ts'
import { applyCorrectionToContext } from '../../shared/suggestions/correction.ts'
import { SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { normalizeSessionPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getLogger } from '../system/logger.ts'
import { collectMemoryHints, type SuggestionMemoryHints } from './memory-hints.ts'
import type { GenerationRun, LatestText, SuggestionBoard } from './suggestion-board.ts'
import type { SuggestionRepository } from './suggestion-history.ts'
import { type SuggestionModel, untilAborted } from './suggestion-model.ts'
import { readTimeoutMs, resolveModel } from './suggestion-settings.ts'

/** A model repeats itself at lower ones, because the user's text leads it so closely. */
export const FILL_TEMPERATURE = 1
const MOST_EMPTY_STEPS = 2

const log = getLogger('SuggestionService')

interface FillingParts {
  board: SuggestionBoard
  source: SuggestionModel
  repository: SuggestionRepository
  latest: LatestText
}

/** What the first suggestion was made from. */
interface FirstSuggestion {
  run: GenerationRun
  context: TypedContext
  memory: SuggestionMemoryHints
  spacedPreferred: boolean
}

/** What the further ones go on with. */
interface Basis {
  /** With the correction applied. */
  context: TypedContext
  prefix: string
  memory: SuggestionMemoryHints
  spacedPreferred: boolean
}

/**
 * Adds suggestions behind the first one, each by a request of its own, until the model has nothing new to say.
 * They cost nothing of the budget, and whatever goes wrong is only a suggestion less.
 */
export class SuggestionFilling {
  readonly #parts: FillingParts

  constructor(parts: FillingParts) {
    this.#parts = parts
  }

  async fill(first: FirstSuggestion): Promise<void> {
    const { board } = this.#parts
    const { run } = first
    try {
      const isLate = await this.#proposeLateCorrection(first)
      const { correction } = board.session
      const context = correction ? applyCorrectionToContext(first.context, correction) : first.context
      const prefix = normalizeSessionPrefix(context.prefix)
      const memory = isLate ? collectMemoryHints(prefix, context) : first.memory
      const basis: Basis = { context, prefix, memory, spacedPreferred: first.spacedPreferred }
      for (let empty = 0; board.run === run && empty < MOST_EMPTY_STEPS; ) {
        if (board.session.candidates.length >= SUGGESTION_DEFAULTS.maxCandidatesTotal) break
        empty = (await this.#addOne(run, basis)) ? 0 : empty + 1
      }
    } catch (thrown) {
      log.warn(`제안 채우기 루프 예외: ${causeOf(thrown)}`)
    }
    if (board.run !== run) return
    board.run = null
    board.emit('updated')
  }

  /** The thorough search takes a model, and would have kept the first suggestion waiting. True when it found one. */
  async #proposeLateCorrection({ run, context }: FirstSuggestion): Promise<boolean> {
    const { board, source, latest } = this.#parts
    if (board.session.correction || !source.typoProposer) return false
    const { signal } = run.abort
    const correction = await untilAborted(source.proposeCorrection(context, signal, true), signal).catch(() => null)
    if (!correction || board.run !== run || !latest.context?.prefix.endsWith(correction.from)) return false
    board.session.correction = correction
    board.show()
    return true
  }

  async #addOne(run: GenerationRun, { context, prefix, memory, spacedPreferred }: Basis): Promise<boolean> {
    const { board, source } = this.#parts
    const model = resolveModel()
    if (!model) return false
    const limit = new AbortController()
    const timer = setTimeout(() => limit.abort(), readTimeoutMs()).unref()
    const signal = AbortSignal.any([run.abort.signal, limit.signal])
    try {
      const avoidCandidates = board.session.candidates.map(({ text }) => text)
      const plain = source.buildRequest({ model, prefix, context, memory, avoidCandidates })
      const request = (spacedPreferred && plain.spaced) || plain
      const raw = await untilAborted(source.stream(request, model, FILL_TEMPERATURE, signal), signal)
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
    const { board, repository } = this.#parts
    const { session } = board
    const all = withRanks([...session.candidates, candidate])
    // Once the user has moved, nothing may change its place.
    session.candidates =
      session.activeIndex === 0 ? rerankFilledCandidates(all, candidate.text, { prefix, ...memory }) : all
    log.debug(`제안 후보 추가 ${all.length}/${SUGGESTION_DEFAULTS.maxCandidatesTotal}`)
    board.show()
    if (session.recordId) repository.updateSessionCandidates(session.recordId, all.length)
  }
}
