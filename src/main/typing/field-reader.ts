import { BrowserWindow } from 'electron'
import { HANGUL_ANY } from '../../shared/hangul/jamo.ts'
import { isTerminalApp, isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import { isFieldForCodes } from '../../shared/typing/field-kind.ts'
import {
  type FocusSnapshot,
  isXtermHelperControl,
  textBeforeCaret,
  withoutPlaceholderText,
} from '../../shared/typing/focus-snapshot.ts'
import type { InputTelemetryState } from '../../shared/typing/input-telemetry.ts'
import type { TerminalKeystrokeTracker } from '../../shared/typing/terminal/keystroke-tracker.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getUiaContextService } from '../screen-context/uia-context-service.ts'
import { getLastNativeInputTick, isForegroundKoreanIme } from '../system/foreground-window.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import type { AnnouncedKeys } from './announced-keys.ts'
import { FocusedField } from './focused-field.ts'
import type { ForegroundWatch } from './foreground-watch.ts'
import { type HandState, hasTypedRecently, mayChordHoldFocus } from './hand-state.ts'
import { LaggingField } from './lagging-field.ts'
import { Readability } from './readability.ts'
import type { RecentWritesBuffer } from './recent-writes-buffer.ts'
import type { TypedTextLearner } from './typed-text-learner.ts'

interface FieldReaderParts {
  hands: HandState
  foreground: ForegroundWatch
  announcedKeys: AnnouncedKeys
  terminal: TerminalKeystrokeTracker
  learner: TypedTextLearner
  recentWrites: RecentWritesBuffer
  isRunning: () => boolean
}

const TAIL_LENGTH = 400
const DOCUMENT_LENGTH = 6000
/** Some input methods take many keys for one character, and are always behind. */
const MOST_TRIES = 4
const CATCHING_UP_MS = 60
const LONGEST_CATCHING_UP_MS = 5000
const NO_KEY_YET = Number.MAX_SAFE_INTEGER
/** By its mode, or by a command in the last line; a smile begins with a colon as well. */
const VIM_BUFFER = /-- (?:INSERT|NORMAL) --|\n:\S.*\s*$/

const log = getLogger('InputTelemetryService')

/** Reads the focused field of whatever application, and says what is being typed there. */
export class FieldReader {
  readonly field: FocusedField
  readonly readability = new Readability()
  readonly #lagging = new LaggingField()
  readonly #parts: FieldReaderParts
  #inFlight: Promise<TypedContext | null> | null = null
  #lastSummary: InputTelemetryState['lastSnapshot'] = null
  #behindAtKey = -1

  constructor(parts: FieldReaderParts) {
    this.#parts = parts
    this.field = new FocusedField(parts.hands)
  }

  get lastSummary(): InputTelemetryState['lastSnapshot'] {
    return this.#lastSummary
  }

  /** Whether a reading since the last key didn't show all keys. */
  get mayBeBehind(): boolean {
    return this.#behindAtKey === this.#parts.hands.lastKeyAt
  }

  /** Null when it came to nothing: an excluded application, or the user went on meanwhile. */
  read(): Promise<TypedContext | null> {
    this.#inFlight ??= this.#read().finally(() => {
      this.#inFlight = null
    })
    return this.#inFlight
  }

  /** What it reads next is to hold this in place of the last characters. */
  expectReplacement(deleteCount: number, text: string): void {
    this.#lagging.replace(deleteCount, text)
  }

  async #read(): Promise<TypedContext | null> {
    const { hands, foreground, isRunning } = this.#parts
    foreground.sample(steadyNow(), { force: true })
    if (!isRunning() || foreground.isExcluded) return null
    const before = { revision: hands.revision, tick: getLastNativeInputTick() }
    const { snapshot, isBehind } = await this.#readSettled()
    if (!isRunning()) return null
    foreground.sample(steadyNow(), { force: true })
    const isStale = snapshot.available && snapshot.capturedAt < Math.max(hands.lastKeyAt, hands.lastClickAt)
    // A change of window counts in the revision as well.
    if (
      isStale ||
      foreground.isPast(snapshot.processId) ||
      before.revision !== hands.revision ||
      before.tick !== getLastNativeInputTick()
    ) {
      log.debug('입력 스냅샷 버림: UIA 조회 중 입력 또는 포커스 변경')
      return null
    }
    if (foreground.isExcluded) return null
    const isEditable = snapshot.available && snapshot.isEditable
    // A terminal's line is known from its keys.
    const isField = !isTerminalOrDeveloperSurface(foreground.current.appName)
    if (isField && !isEditable && mayChordHoldFocus(hands, steadyNow())) return null

    const marks = { inputRevision: before.revision, nativeInputTick: before.tick }
    const context = { ...this.#describe(snapshot, marks), isBehind }
    if (isBehind) this.#behindAtKey = hands.lastKeyAt
    const { appName, hwnd } = foreground.current
    this.#lagging.note(snapshot)
    this.field.note(isEditable, hwnd)
    // Of someone who clicks through our own pages, nothing is to be learned about the program that they type in.
    if (isEditable || !BrowserWindow.getFocusedWindow()) {
      this.readability.record(appName, snapshot)
      this.#summarize(snapshot, context)
    }
    return context
  }

  async #readSettled(): Promise<{ snapshot: FocusSnapshot; isBehind: boolean }> {
    const { hands, isRunning } = this.#parts
    const startedAt = steadyNow()
    let last: string | undefined
    for (let tries = 0; ; tries += 1) {
      const snapshot = withoutPlaceholderText(await getUiaContextService().getSnapshot())
      const isBehind = isRunning() && this.#lagging.isBehind(snapshot, hands.unreadKeys)
      // While its text changes, it is getting on.
      if (snapshot.text !== last && steadyNow() - startedAt < LONGEST_CATCHING_UP_MS) tries = 0
      last = snapshot.text
      if (!isBehind || tries === MOST_TRIES) return { snapshot, isBehind }
      await new Promise((resolve) => setTimeout(resolve, CATCHING_UP_MS))
    }
  }

  #describe(
    snapshot: FocusSnapshot,
    { inputRevision, nativeInputTick }: Pick<TypedContext, 'inputRevision' | 'nativeInputTick'>,
  ): TypedContext {
    const { hands, foreground } = this.#parts
    const { appName, hwnd, windowTitle } = foreground.current
    const { isPassword, isEditable, isComposing, hasSelection, available, capturedAt } = snapshot
    const now = steadyNow()
    const context: TypedContext = {
      prefix: '',
      fullText: '',
      caretOffset: null,
      documentBefore: null,
      ...anchorOf(snapshot),
      isPassword,
      isEditable,
      isForCodes: isFieldForCodes(snapshot),
      isComposing,
      hasSelection,
      available,
      appName,
      windowTitle: snapshot.windowTitle ?? windowTitle,
      windowHandle: hwnd,
      idleMs: hands.lastKeyAt > 0 ? now - hands.lastKeyAt : NO_KEY_YET,
      capturedAt,
      inputRevision,
      typedKeys: hands.typedKeys,
      ...(process.platform === 'win32' && { nativeInputTick }),
      editedSinceFocus: false,
      typedRecently: hasTypedRecently(hands, now),
    }
    if (isPassword || context.isForCodes) {
      hands.unreadKeys = 0
      return context
    }
    const line = this.#readTerminalLine(snapshot, context)
    if (!available || isXtermHelperControl(snapshot)) return { ...context, ...line }
    return { ...context, ...this.#followField(snapshot, context, line.terminalMode), ...line }
  }

  /** What a terminal's keys tell goes before what its field says. Empty in other programs. */
  #readTerminalLine(snapshot: FocusSnapshot, context: TypedContext): Partial<TypedContext> {
    const { terminal } = this.#parts
    const { text, textSource, isEditable, controlType } = snapshot
    const { appName, windowHandle, windowTitle, typedRecently } = context
    const isDeveloperSurface = isTerminalOrDeveloperSurface(appName)
    if (isDeveloperSurface && !terminal.hasObservedImeForHwnd(windowHandle)) {
      terminal.syncKoreanIme(isForegroundKoreanIme(windowHandle))
    }
    const isTerminal = isTerminalApp(appName) || controlType === 'terminal'
    const hasLines = text.includes('\n')
    const isScreen = isTerminal ? hasLines || textSource === 'text' : hasLines && VIM_BUFFER.test(text)
    // Some draw their text and tell nobody; in a browser, a hidden field keeps old text until Enter.
    const isUnseen = isXtermHelperControl(snapshot) || (isDeveloperSurface && !isEditable && text === '')
    if (!isScreen && !isUnseen) return isTerminal ? { terminalMode: true, vimMode: terminal.vimMode } : {}
    const line = isUnseen
      ? terminal.reconcileWithXtermValue(text, windowHandle, windowTitle)
      : terminal.reconcileWithScreen(text, windowTitle)
    const { prefix } = line
    return {
      ...line,
      ...(isUnseen && { fullText: prefix, caretOffset: prefix.length, available: true, isEditable: true }),
      isComposing: line.isComposing || (snapshot.isComposing && endsInHangul(prefix)),
      editedSinceFocus: prefix !== '' && typedRecently,
      terminalMode: true,
    }
  }

  /** Learns what is new in the field, and tells what is being typed there. */
  #followField(
    snapshot: FocusSnapshot,
    { appName, windowTitle, windowHandle }: TypedContext,
    isTerminal = false,
  ): Partial<TypedContext> {
    const { hands, announcedKeys, learner, recentWrites } = this.#parts
    const { text, textSource, caretOffset, isEditable, controlType, controlName } = snapshot
    const now = steadyNow()
    const key = [windowHandle, controlType, controlName].join('|')
    const isOwnEdit = announcedKeys.isWaiting(now) || learner.expectedInserts.isIn(text)
    const openKeys = this.#lagging.keysOfOpenSyllable(snapshot, hands)
    if (isEditable && !isTerminal) recentWrites.observe(key, text, { windowHandle, appName, windowTitle }, now)
    if (isEditable && !snapshot.isComposing) {
      if (openKeys === 0) learner.observe(snapshot, { ...hands, isTerminal })
      hands.unreadKeys = openKeys
    }
    const { isEdited, isEditedAtEnd } = this.field.follow({ key, text, hwnd: windowHandle, isOwnEdit, now })

    const before = textBeforeCaret(text, caretOffset)
    const tail = before.slice(-TAIL_LENGTH)
    const isDocument = textSource === 'text' && caretOffset === null
    const prefix = isDocument ? lastLineOf(tail) : caretOffset === null ? tail : before
    const isComposing = snapshot.isComposing || (hands.mayBeComposing && isEdited)
    // Of a field that is new, only its end tells: the last key wrote a letter, and none stands there.
    const isSyllableUnseen = openKeys > 0 || (hands.mayBeComposing && /[^\p{L}\p{M}]$/u.test(before))
    return {
      prefix,
      fullText: text,
      selectedText: snapshot.selectedText,
      caretOffset,
      documentBefore: isDocument ? null : before.slice(-DOCUMENT_LENGTH),
      editedSinceFocus: isEdited,
      typedRecently: hasTypedRecently(hands, now),
      isComposing: isComposing && endsInHangul(prefix),
      caretReliable: (caretOffset !== null || isEditedAtEnd) && !isSyllableUnseen,
    }
  }

  #summarize(snapshot: FocusSnapshot, context: TypedContext): void {
    const { isPassword, isEditable, isComposing, textSource, text, caretOffset, available } = snapshot
    const { appName } = context
    const caretFallback = available && !isXtermHelperControl(snapshot) && caretOffset === null
    this.#lastSummary = {
      at: snapshot.capturedAt,
      appName,
      windowTitle: context.windowTitle,
      editable: isEditable,
      isPassword,
      composing: isComposing,
      textSource,
      textLength: text.length,
      caretFallback,
    }
    log.debug(
      `입력 스냅샷: avail=${available} edit=${isEditable} pw=${isPassword} comp=${isComposing} src=${textSource} ` +
        `len=${text.length} caret=${caretOffset ?? -1} tail=${caretFallback} anchor=${context.anchor ? 'yes' : 'no'} ` +
        `app=${appName ?? '-'} reason=${snapshot.reason ?? '-'} key=${this.#parts.hands.lastKeyKind ?? '-'}`,
    )
  }
}

function anchorOf({ caretRect, elementRect }: FocusSnapshot): Pick<TypedContext, 'anchor' | 'anchorKind'> {
  if (caretRect) return { anchor: caretRect, anchorKind: 'caret' }
  return { anchor: elementRect, anchorKind: elementRect && 'element' }
}

function endsInHangul(text: string): boolean {
  return HANGUL_ANY.test(text.slice(-1))
}

/** Of a document or a screen, which would else be continued from its old text. */
function lastLineOf(text: string): string {
  const line = text.split('\n').findLast((candidate) => candidate.trim() !== '')
  return line?.trim() ?? text
}
