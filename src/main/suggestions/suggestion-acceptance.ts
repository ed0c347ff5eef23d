import { causeOf } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import type { SuggestionCorrection } from '../../shared/popups/payloads.ts'
import { alignCorrectionToPrefix, corrected } from '../../shared/suggestions/correction.ts'
import { joinSuggestion, restAfterTyping, splitFirstWord } from '../../shared/suggestions/joining.ts'
import {
  matchesSessionPrefix,
  SUGGESTION_DEFAULTS,
  type SuggestionOutcome,
  type SuggestionSkipReason,
} from '../../shared/suggestions/policy.ts'
import { isTerminalApp } from '../../shared/typing/applications.ts'
import type { SuggestionCandidate } from '../../shared/typing/suggestion-state.ts'
import { openWord } from '../../shared/typing/text/typed-delta.ts'
import { normalizeRequestPrefix, normalizeSessionPrefix } from '../../shared/typing/text/writing-context.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getFieldEditor } from '../insertion/field-editor.ts'
import {
  getTextInsertService,
  type InsertMethod,
  type InsertResult,
  PASTE_KEYS,
} from '../insertion/text-insert-service.ts'
import { configGet } from '../settings/config-service.ts'
import { getForegroundWindowInfo } from '../system/foreground-window.ts'
import { prepareModifiersForPaste } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { getInputTelemetryService } from '../typing/input-telemetry-service.ts'
import type { LatestText, SuggestionBoard, SuggestionPlace } from './suggestion-board.ts'
import type { SuggestionBudget } from './suggestion-budget.ts'
import type { SuggestionGenerator } from './suggestion-generator.ts'
import type { SuggestionRepository } from './suggestion-history.ts'

export interface AcceptOptions {
  /** Only the first word; the rest stays on offer. */
  wordOnly?: boolean
}

const FIRST_CANDIDATE_WAIT_MS = 2500
const READING_PATIENCE_MS = 1000
const SYLLABLE_PATIENCE_MS = 400
const READ_EVERY_MS = 50

const log = getLogger('SuggestionService')
const refused = (reason: SuggestionSkipReason): SuggestionOutcome => ({ ok: false, reason })

interface AcceptanceParts {
  board: SuggestionBoard
  budget: SuggestionBudget
  generator: SuggestionGenerator
  repository: SuggestionRepository
  latest: LatestText
  /** Reads the latest text anew; null while the user goes on typing. */
  readField: () => Promise<TypedContext | null>
}

interface Acceptance {
  candidate: SuggestionCandidate
  place: SuggestionPlace
  /** The field as it was read last. */
  context: TypedContext
  method: InsertMethod
  wordOnly: boolean
}

/** Puts a suggestion into the application in which the user is writing. */
export class SuggestionAcceptance {
  readonly #parts: AcceptanceParts
  /** Words are asked for faster than they go in. */
  readonly #inTurn = createQueue()

  constructor(parts: AcceptanceParts) {
    this.#parts = parts
  }

  /** Never fails: what went wrong is in the answer. */
  accept(index?: number, { wordOnly = false }: AcceptOptions = {}): Promise<SuggestionOutcome> {
    const { board } = this.#parts
    return this.#inTurn(async () => {
      board.isAccepting = true
      try {
        return await this.#accept(index, wordOnly)
      } catch (thrown) {
        log.warn(`제안 삽입 예외: ${causeOf(thrown)}`)
        return refused('generation-failed')
      } finally {
        board.isAccepting = false
        // Until now the suggestion keys were kept from other programs.
        board.emit('state-changed')
      }
    })
  }

  async #accept(index: number | undefined, wordOnly: boolean): Promise<SuggestionOutcome> {
    const { board, latest } = this.#parts
    const candidate = this.#choose(index) ?? ((await this.#hasFirstCandidate()) ? this.#choose(index) : undefined)
    if (!candidate) {
      log.info(`제안 수락 무시: 표시 중인 후보 없음 (index=${index ?? 'active'})`)
      return refused('already-visible')
    }
    // Nothing that still comes may change what was chosen.
    board.endRun()
    if ((await prepareModifiersForPaste()) === 'still-held') {
      log.warn('제안 수락 취소: 5초 안에 단축키를 떼지 않았다 — 넣으면 Ctrl+Alt+V 가 되므로 넣지 않는다')
      return this.#giveUp('stale')
    }
    const { place } = board
    const { context } = latest
    if (!place || !context) return refused('stale')
    if (context.caretReliable === false) {
      log.info('제안 수락 거부: 캐럿 위치를 알 수 없고 마지막 편집이 문서 끝이 아니다')
      return this.#giveUp('caret-unknown')
    }
    const isTerminal = context.terminalMode === true || isTerminalApp(place.appName)
    const method = isTerminal ? 'keyboard' : configGet('insertMethod')
    // Whoever types on does so behind the suggestion.
    const letUserType = method === 'clipboard' ? getTextInsertService().keepUserWaiting() : undefined
    try {
      return await this.#write({ candidate, place, context, method, wordOnly })
    } finally {
      letUserType?.()
    }
  }

  #choose(index: number | undefined): SuggestionCandidate | undefined {
    const { session } = this.#parts.board
    if (index !== undefined && session.candidates[index]) session.activeIndex = index
    return session.candidates[session.activeIndex]
  }

  /** Waits for a suggestion that is being made, and has it made at once where only its placeholder shows. */
  async #hasFirstCandidate(): Promise<boolean> {
    const { board, generator, latest } = this.#parts
    if (!board.run && !board.isPending) return false
    const prefix = normalizeRequestPrefix(latest.context?.prefix ?? '')
    if (!board.run && latest.context && prefix) {
      board.clearPending(false)
      void generator.generate(prefix, latest.context)
    }
    log.info('제안 수락 대기: 첫 후보 생성 중 — 완료 즉시 수락합니다')
    const { promise, resolve } = Promise.withResolvers<boolean>()
    const look = () => {
      if (board.isVisible || (!board.run && !board.isPending)) resolve(board.isVisible)
    }
    const giveUp = () => resolve(board.isVisible)
    const timer = setTimeout(giveUp, FIRST_CANDIDATE_WAIT_MS).unref()
    board.on('updated', look).on('cleared', giveUp)
    look()
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      board.off('updated', look).off('cleared', giveUp)
    }
  }

  async #write({ candidate, place, context: known, method, wordOnly }: Acceptance): Promise<SuggestionOutcome> {
    const { board, budget, repository, latest } = this.#parts
    const { session } = board
    // Only the text as it was read tells of a blank behind the last word.
    const prefix = matchesSessionPrefix(session.generatedFor, known.prefix) ? known.prefix : session.generatedFor
    const proposed = session.correction && alignCorrectionToPrefix(prefix, session.correction)
    const base = proposed ? corrected(prefix, proposed) : prefix
    const whole = joinSuggestion(base, candidate.text, candidate.joint)
    const field = isInFront(place) ? await this.#readAgain(known, prefix, whole) : 'stale'
    if (typeof field === 'string') {
      log.info(`제안 수락 취소: 그 사이 입력란이 바뀌었다 (${field}, app=${place.appName ?? '-'})`)
      return this.#giveUp(field)
    }
    board.dismiss('accepted')
    board.emit('state-changed')

    const { context, left } = field
    // Who typed the first word gets the second.
    const { rest } = wordOnly ? splitFirstWord(left.slice(-whole.length)) : { rest: '' }
    const text = left.slice(0, left.length - rest.length).trimEnd()
    const correction = left === whole ? proposed : null
    const result = await insert(text, correction, { context, method })
    log.info(`제안 수락: ${result.textLength}자 삽입 (method=${result.method}, app=${place.appName ?? '-'})`)
    budget.relaxInterval(steadyNow(), SUGGESTION_DEFAULTS.minIntervalMs)
    if (session.recordId) repository.markSessionAccepted(session.recordId, candidate.text)
    else repository.markAccepted(candidate.text)
    if (rest) {
      const written = (correction ? corrected(context.prefix, correction) : context.prefix) + text
      latest.context = { ...context, prefix: written, isComposing: false }
      board.open(place, {
        candidates: [{ text: rest, rank: 0 }],
        generatedFor: normalizeSessionPrefix(written),
        targetTotal: 1,
        provenance: session.provenance,
      })
    } else {
      const { appName, windowTitle } = place
      const begun = /^\s/.test(whole) ? '' : openWord(base)
      const source = 'suggestion'
      getInputTelemetryService().recordExternalText(begun + candidate.text, { appName, windowTitle, source })
    }
    return { ok: true }
  }

  /**
   * The field was read some time ago. After any key or click since then it is read again: who typed on gets
   * what is left of the suggestion, and who moved the caret or selected something gets nothing written over it.
   */
  async #readAgain(
    known: TypedContext,
    prefix: string,
    text: string,
  ): Promise<{ context: TypedContext; left: string } | SuggestionSkipReason> {
    const { readField } = this.#parts
    const startedAt = steadyNow()
    const isSettled = isUntouched(known) && !known.isBehind && !known.isComposing
    let context = isSettled ? known : await readField()
    for (;;) {
      if (context?.hasSelection) return 'selection-active'
      const waited = steadyNow() - startedAt
      // Some fields forget an open syllable when a shortcut takes the keyboard from them.
      const isForgotten = known.isComposing && waited > SYLLABLE_PATIENCE_MS
      const there = isForgotten ? prefix.slice(0, -1) : prefix
      const left = context && restAfterTyping(there, context.prefix, prefix.slice(there.length) + text)
      if (context && left) return { context, left }
      if (waited > READING_PATIENCE_MS) return 'stale'
      // Programs tell of a key some time after it.
      await new Promise((resolve) => setTimeout(resolve, READ_EVERY_MS))
      context = await readField()
    }
  }

  #giveUp(reason: SuggestionSkipReason): SuggestionOutcome {
    this.#parts.board.dismiss(reason)
    return refused(reason)
  }
}

/** Over what it corrects, where that still stands. */
async function insert(
  text: string,
  correction: SuggestionCorrection | null,
  { context, method }: Pick<Acceptance, 'context' | 'method'>,
): Promise<InsertResult> {
  const observer = getInputTelemetryService()
  const isPasted = method === 'clipboard'
  // A field that can be edited takes it in front of the keys that wait. An open syllable has been closed for that.
  const isEdited = isPasted && getFieldEditor() !== null
  if (correction || isEdited) {
    const { from, to } = correction ?? { from: '', to: '' }
    const deletions = countDeletions(from)
    const result = await getTextInsertService().replaceBeforeCaret(deletions, to + text, method, {
      ...(!isEdited && { commitComposition: context.isComposing, canApply: () => isUntouched(context) }),
      replaced: from,
      keepsUserWaiting: true,
      beforeApply: (keys) => observer.expectProgrammaticKeys(keys),
    })
    if (result.success) {
      observer.applyProgrammaticReplacement(deletions, to + text)
      return result
    }
  }
  const lineLength = observer.currentTerminalPrefixLength()
  if (isPasted) observer.expectProgrammaticKeys(PASTE_KEYS)
  const result = await getTextInsertService().insertText(text, method)
  observer.applyProgrammaticReplacement(0, text, lineLength)
  return result
}

function isInFront({ windowHandle }: SuggestionPlace): boolean {
  const foreground = getForegroundWindowInfo()?.hwnd ?? null
  return windowHandle === null || foreground === null || foreground === windowHandle
}

function isUntouched({ capturedAt }: TypedContext): boolean {
  const { lastKeyAt, lastClickAt } = getInputTelemetryService()
  return Math.max(lastKeyAt, lastClickAt) <= capturedAt
}

/** One backspace takes a whole character, however many units it has. */
function countDeletions(text: string): number {
  return [...new Intl.Segmenter(undefined, { granularity: 'grapheme' }).segment(text)].length
}
