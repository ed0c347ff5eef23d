import { causeOf } from '../../shared/errors.ts'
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
import { endOfLine, getFieldEditor } from '../insertion/field-editor.ts'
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
  /** Clicked, which moves no caret. */
  byPointer?: boolean
}

const FIRST_CANDIDATE_WAIT_MS = 2500
const READING_PATIENCE_MS = 1000
const READ_EVERY_MS = 50
/** The click that accepts arrives here and at the observer within this time. */
const SAME_MOMENT_MS = 300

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

interface Accepted extends Required<AcceptOptions> {
  /** The text that it was suggested for. */
  prefix: string
  correction: SuggestionCorrection | null
  place: SuggestionPlace
  isTerminal: boolean
  method: InsertMethod
  acceptedAt: number
}

interface Rest {
  text: string
  /** The syllable that was open. Some fields forget it when a shortcut takes the keyboard from them. */
  lost: string
  reason?: SuggestionSkipReason
}

interface Insertion {
  /** Goes in at the caret when there is nothing to correct. */
  text: string
  /** Goes in instead of the end of the text that is wrong. */
  replacement: { correction: SuggestionCorrection; text: string } | null
  place: SuggestionPlace
  isTerminal: boolean
  method: InsertMethod
  isComposing: boolean
  mayReplace: () => boolean
}

/** Puts a suggestion into the application in which the user is writing. */
export class SuggestionAcceptance {
  readonly #parts: AcceptanceParts
  /** The last word that was asked for. Words are taken faster than they go in, so that the next press may follow. */
  #word: Promise<SuggestionOutcome> | null = null

  constructor(parts: AcceptanceParts) {
    this.#parts = parts
  }

  /** Never fails: what went wrong is in the answer. */
  async accept(index?: number, options: AcceptOptions = {}): Promise<SuggestionOutcome> {
    const { board } = this.#parts
    const earlier = this.#word
    if (board.isAccepting && !earlier) return refused('already-visible')
    board.isAccepting = true
    const accepting = this.#acceptAfter(earlier, index, options)
    this.#word = options.wordOnly ? accepting : null
    const answer = await accepting
    if (this.#word === accepting) this.#word = null
    return answer
  }

  async #acceptAfter(earlier: Promise<SuggestionOutcome> | null, index: number | undefined, options: AcceptOptions) {
    const { board } = this.#parts
    if (earlier && !((await earlier).ok && board.isVisible)) return refused('stale')
    board.isAccepting = true
    try {
      return await this.#accept(index, options)
    } catch (thrown) {
      log.warn(`제안 삽입 예외: ${causeOf(thrown)}`)
      return refused('generation-failed')
    } finally {
      board.isAccepting = false
      // Until now the suggestion keys were kept from other programs.
      board.emit('state-changed')
    }
  }

  async #accept(index: number | undefined, { wordOnly = false, byPointer = false }: AcceptOptions) {
    const { board, latest } = this.#parts
    const acceptedAt = steadyNow()
    const candidate = this.#choose(index) ?? ((await this.#hasFirstCandidate()) ? this.#choose(index) : undefined)
    if (!candidate) {
      log.info(`제안 수락 무시: 표시 중인 후보 없음 (index=${index ?? 'active'})`)
      return refused('already-visible')
    }
    const context = latest.context
    if (context?.caretReliable === false) {
      log.info('제안 수락 거부: 캐럿 위치를 알 수 없고 마지막 편집이 문서 끝이 아니다')
      board.dismiss('caret-unknown')
      return refused('caret-unknown')
    }

    const { session, place } = board
    if (!place) return refused('stale')
    // Only the text as it was read tells of a blank behind the last word.
    const prefix =
      context && matchesSessionPrefix(session.generatedFor, context.prefix) ? context.prefix : session.generatedFor
    const correction = session.correction && alignCorrectionToPrefix(prefix, session.correction)
    if (board.run?.phase === 'filling') {
      board.endRun()
      board.emit('updated')
    }

    if ((await prepareModifiersForPaste()) === 'still-held') {
      log.warn('제안 수락 취소: 5초 안에 단축키를 떼지 않았다 — 넣으면 Ctrl+Alt+V 가 되므로 넣지 않는다')
      board.dismiss('stale')
      return refused('stale')
    }
    const isTerminal = context?.terminalMode === true || isTerminalApp(place.appName)
    // Whoever types on does so behind the suggestion.
    const method = configGet('insertMethod') === 'keyboard' || isTerminal ? 'keyboard' : 'clipboard'
    const letUserType = method === 'keyboard' ? () => {} : getTextInsertService().keepUserWaiting()
    const way = { isTerminal, method, wordOnly, byPointer, acceptedAt } as const
    try {
      return await this.#write(candidate, { prefix, correction, place, ...way })
    } finally {
      letUserType()
    }
  }

  async #write(candidate: SuggestionCandidate, accepted: Accepted): Promise<SuggestionOutcome> {
    const { board, repository, latest } = this.#parts
    const { prefix, correction, place, isTerminal, method, wordOnly, byPointer, acceptedAt } = accepted
    const { session } = board
    const base = correction ? corrected(prefix, correction) : prefix
    const whole = joinSuggestion(prefix, candidate.text, candidate.joint)
    const left = await this.#whatIsLeft(prefix, whole)
    if (left.reason) {
      log.info(`제안 수락 취소: 그 사이 입력란이 바뀌었다 (${left.reason})`)
      board.dismiss(left.reason)
      return refused(left.reason)
    }
    board.dismiss('accepted')
    board.emit('state-changed')

    // Who typed the first word gets the second.
    const { word, rest } = wordOnly ? splitFirstWord(left.text) : { word: left.text.trimStart(), rest: '' }
    const text = left.text.slice(0, left.text.indexOf(word) + word.length)
    const isUntouched = left.text === whole
    const joined = isUntouched ? joinSuggestion(base, word, candidate.joint) : text
    const answer = await this.#insert({
      text: left.lost + text,
      replacement: correction && isUntouched ? { correction, text: correction.to + joined } : null,
      place,
      isTerminal,
      method,
      isComposing: latest.context?.isComposing === true,
      mayReplace: () => correction !== null && this.#isCaretBehind(correction.from, acceptedAt, byPointer),
    })
    if (!answer.ok) return answer
    if (session.recordId) repository.markSessionAccepted(session.recordId, candidate.text)
    else repository.markAccepted(candidate.text)
    if (rest) {
      board.open(place, {
        candidates: [{ text: rest, rank: 0 }],
        generatedFor: normalizeSessionPrefix(base + whole.slice(0, -left.text.length) + joined),
        targetTotal: 1,
        provenance: session.provenance,
      })
    } else {
      const { appName, windowTitle } = place
      const begun = /^\s/.test(whole) ? '' : openWord(base)
      const source = 'suggestion'
      getInputTelemetryService().recordExternalText(begun + candidate.text, { appName, windowTitle, source })
    }
    return answer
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

  /**
   * The field was read some time ago. After any key or click since then it is read again: who typed on gets
   * the rest of the suggestion, and who moved the caret or selected something gets nothing written over it.
   */
  async #whatIsLeft(prefix: string, text: string): Promise<Rest> {
    const { latest, readField } = this.#parts
    const { lastKeyAt, lastClickAt } = getInputTelemetryService()
    if (!latest.context) return { text, lost: '' }
    const { capturedAt, isBehind } = latest.context
    const isUntouched = Math.max(lastKeyAt, lastClickAt) <= capturedAt && !isBehind
    if (isUntouched && !latest.context.isComposing) return { text, lost: '' }
    const editor = getFieldEditor()
    if (isUntouched && editor) {
      const end = endOfLine(prefix)
      if (await editor.finds(end)) return { text, lost: '' }
      if (await editor.finds(end.slice(0, -1))) return { text, lost: end.slice(-1) }
    }
    const deadline = steadyNow() + READING_PATIENCE_MS
    while (steadyNow() < deadline) {
      const context = await readField()
      if (context?.hasSelection) return { text: '', lost: '', reason: 'selection-active' }
      const left = context && restAfterTyping(prefix, context.prefix, text)
      if (left) return { text: left, lost: '' }
      // Programs tell of a key some time after it.
      await new Promise((resolve) => setTimeout(resolve, READ_EVERY_MS))
    }
    return { text: '', lost: '', reason: 'stale' }
  }

  /** Whatever came since the text was read must not be deleted for the correction. */
  #isCaretBehind(text: string, acceptedAt: number, byPointer: boolean): boolean {
    const { context } = this.#parts.latest
    if (!context?.prefix.endsWith(text)) return false
    const { lastKeyAt, lastClickAt } = getInputTelemetryService()
    const isOwnClick = byPointer && Math.abs(lastClickAt - acceptedAt) < SAME_MOMENT_MS
    return lastKeyAt <= context.capturedAt && (lastClickAt <= context.capturedAt || isOwnClick)
  }

  async #insert(insertion: Insertion): Promise<SuggestionOutcome> {
    const { place, isTerminal } = insertion
    const { board, budget } = this.#parts
    const foreground = getForegroundWindowInfo()?.hwnd ?? null
    if (place.windowHandle !== null && foreground !== null && foreground !== place.windowHandle) {
      log.info(`제안 수락 취소: 포커스가 다른 창으로 옮겨 감 (app=${place.appName ?? '-'})`)
      board.lastSkipReason = 'stale'
      return refused('stale')
    }
    // What stands before an open syllable can only be changed by keys, or once the inserted text has closed it.
    const isOpen = insertion.isComposing && !isTerminal && getFieldEditor() !== null
    const replaced = isOpen ? null : await this.#replace(insertion)
    const result = replaced ?? (await insertPlain(insertion))
    if (isOpen && result.success) await mendBefore(insertion)
    if (!result.success) {
      log.warn(`제안 삽입 실패 (method=${result.method}, len=${result.textLength})`)
      return refused('generation-failed')
    }
    log.info(
      `제안 수락: ${result.textLength}자 삽입${replaced ? ' (오타 교정 포함)' : ''} ` +
        `(method=${result.method}, app=${place.appName ?? '-'})`,
    )
    budget.relaxInterval(steadyNow(), SUGGESTION_DEFAULTS.minIntervalMs)
    return { ok: true }
  }

  /** Null when there is nothing to correct, or no longer. */
  async #replace({
    replacement,
    isComposing,
    isTerminal,
    method,
    mayReplace,
  }: Insertion): Promise<InsertResult | null> {
    if (!replacement || !mayReplace()) return null
    const observer = getInputTelemetryService()
    const { correction, text } = replacement
    const deletions = countDeletions(correction.from)
    const result = await getTextInsertService().replaceBeforeCaret(deletions, text, method, {
      commitComposition: isComposing,
      canApply: mayReplace,
      replaced: isTerminal ? undefined : correction.from,
      keepsUserWaiting: true,
      beforeApply: (keys) => observer.expectProgrammaticKeys(keys),
    })
    if (!result.success) return null
    observer.applyProgrammaticReplacement(deletions, text)
    return result
  }
}

async function insertPlain({ text, method }: Insertion): Promise<InsertResult> {
  const observer = getInputTelemetryService()
  const lineLength = observer.currentTerminalPrefixLength()
  const isPasted = method === 'clipboard'
  let result = isPasted && getFieldEditor() ? await getTextInsertService().insertAhead(text) : null
  if (!result?.success) {
    if (isPasted) observer.expectProgrammaticKeys(PASTE_KEYS)
    result = await getTextInsertService().insertText(text, method)
  }
  if (result.success) observer.applyProgrammaticReplacement(0, text, lineLength)
  return result
}

async function mendBefore({ text, replacement }: Insertion): Promise<void> {
  if (!replacement) return
  const { from, to } = replacement.correction
  const replaced = from + text
  await getTextInsertService().replaceBeforeCaret(countDeletions(replaced), to + text, 'clipboard', {
    replaced,
    unlessTyping: true,
  })
}

/** One backspace takes a whole character, however many units it has. */
function countDeletions(text: string): number {
  return [...new Intl.Segmenter(undefined, { granularity: 'grapheme' }).segment(text)].length
}
