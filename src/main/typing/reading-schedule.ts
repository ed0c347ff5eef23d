import { COMPOSING_IDLE_MULTIPLIER } from '../../shared/suggestions/policy.ts'
import { isTerminalOrDeveloperSurface } from '../../shared/typing/applications.ts'
import { isTypingKind, type KeyKind } from '../../shared/typing/key-kinds.ts'
import type { TerminalKeystrokeTracker } from '../../shared/typing/terminal/keystroke-tracker.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { configGet } from '../settings/config-service.ts'
import { areSuggestionsEnabled, isCorrectionOn } from './observation-mode.ts'

type Timer = 'quick' | 'debounce' | 'suggestion' | 'correction' | 'mouse' | 'shown'

const WORD_BOUNDARY_MS = 140
const VIM_COMMAND_MS = 160
const DEBOUNCE_MS = 380
const CORRECTION_SETTLE_MS = 700
const MOUSE_UP_MS = 120
const DEFAULT_TRIGGER_DELAY_MS = 600
const DEFAULT_MIN_PREFIX_CHARS = 8
/** What the typo correction can find in a terminal's line at once: keys typed in the wrong layout. */
const MAY_BE_WRONG_LAYOUT = /[\u3131-\u3163가-힣A-Za-z]|^\s*:/

/** Decides after each key when the focused field is worth reading: every reading costs a question to another process. */
export class ReadingSchedule {
  readonly #read: () => void
  readonly #terminal: TerminalKeystrokeTracker
  readonly #timers = new Map<Timer, NodeJS.Timeout>()

  constructor(read: () => void, terminal: TerminalKeystrokeTracker) {
    this.#read = read
    this.#terminal = terminal
  }

  /** Without a kind after keys that the program sent itself. */
  afterKey(appName: string | null, kind?: KeyKind, hasShift = false): void {
    const isTyping = kind === undefined || isTypingKind(kind)
    this.cancel('quick', 'suggestion', 'correction')
    this.#arm('debounce', DEBOUNCE_MS)
    if (kind && isTyping && isCorrectionOn()) {
      const isBoundary = kind === 'space' || kind === 'symbol' || (kind === 'digit' && hasShift)
      if (isBoundary && this.#isQuickReadingUseful(appName)) this.#arm('quick', WORD_BOUNDARY_MS)
      else if (!isBoundary && this.#terminal.vimMode === 'command') this.#arm('quick', VIM_COMMAND_MS)
    }
    if (!isTyping) return
    const isSuggesting = areSuggestionsEnabled()
    const delay = configGet('suggestionTriggerDelayMs') || DEFAULT_TRIGGER_DELAY_MS
    const settle = Math.max(DEBOUNCE_MS + 50, Math.ceil(delay * COMPOSING_IDLE_MULTIPLIER) + 60)
    if (isSuggesting) this.#arm('suggestion', settle)
    // Between the two, one reading serves both.
    const isServed = isSuggesting && settle >= CORRECTION_SETTLE_MS && settle <= 800
    if (isCorrectionOn() && !isServed) this.#arm('correction', CORRECTION_SETTLE_MS)
  }

  /** Unless the field is to be read anyway. */
  again(): void {
    if (this.#timers.size === 0) this.#arm('correction', CORRECTION_SETTLE_MS)
  }

  /** Whoever types on without a pause would keep an outdated suggestion before their eyes. */
  afterKeyUnderSuggestion(): void {
    if (!this.#timers.has('shown')) this.#arm('shown', DEBOUNCE_MS)
  }

  afterMouseUp(): void {
    this.#arm('mouse', MOUSE_UP_MS)
  }

  /** Calls off readings that could lead to nothing. */
  settle(context: TypedContext): void {
    const { available, isEditable, isPassword, editedSinceFocus, typedRecently, prefix, isComposing } = context
    const isTyped = available && isEditable && !isPassword && editedSinceFocus && typedRecently
    const length = prefix.trimEnd().length + (isComposing ? 1 : 0)
    const minLength = configGet('suggestionMinPrefixChars') || DEFAULT_MIN_PREFIX_CHARS
    const maySuggest = isTyped && areSuggestionsEnabled() && length >= minLength
    const mayCorrect = isTyped && isCorrectionOn() && prefix.trim() !== ''
    if (!mayCorrect) this.cancel('correction')
    if (!mayCorrect && !maySuggest) this.cancel('suggestion')
  }

  cancel(...names: Timer[]): void {
    for (const name of names) {
      clearTimeout(this.#timers.get(name))
      this.#timers.delete(name)
    }
  }

  cancelAll(): void {
    this.cancel(...this.#timers.keys())
  }

  #isQuickReadingUseful(appName: string | null): boolean {
    if (!isTerminalOrDeveloperSurface(appName)) return true
    const line = this.#terminal.currentPrefix()
    return line.trim() === '' || MAY_BE_WRONG_LAYOUT.test(line)
  }

  #arm(name: Timer, delay: number): void {
    this.cancel(name)
    const timer = setTimeout(() => {
      this.#timers.delete(name)
      this.#read()
    }, delay)
    this.#timers.set(name, timer.unref())
  }
}
