import { withoutLastKeys } from '../../shared/hangul/two-set-keyboard.ts'
import type { FocusSnapshot } from '../../shared/typing/focus-snapshot.ts'
import type { InputActivityBucket } from '../../shared/typing/input-telemetry.ts'
import { SENTENCE_BREAK } from '../../shared/typing/text/characters.ts'
import {
  computeTypedDelta,
  diffInsertionSpan,
  type InsertionSpan,
  openWord,
} from '../../shared/typing/text/typed-delta.ts'
import { ExpectedInserts } from './expected-inserts.ts'
import type { Foreground } from './foreground-watch.ts'
import { learnText } from './learned-texts.ts'
import { mayLearn } from './observation-mode.ts'

/** New text of one field that isn't learned yet. */
interface TypedRun {
  /** The field's text before the run. */
  baseline: string
  latest: string
  appName: string | null
  windowTitle: string | null
}

const IDLE_FLUSH_MS = 2000
const LONGEST_RUN = 150

/** Finds out what the user typed from how the focused field changes, and learns it sentence by sentence. */
export class TypedTextLearner {
  readonly expectedInserts = new ExpectedInserts()
  readonly #foreground: () => Foreground
  readonly #count: (typed: Partial<InputActivityBucket>) => void
  #field: { control: string; title: string | null; text: string; readAt: number } | null = null
  #run: TypedRun | null = null
  #timer: NodeJS.Timeout | undefined

  constructor(foreground: () => Foreground, count: (typed: Partial<InputActivityBucket>) => void) {
    this.#foreground = foreground
    this.#count = count
  }

  /** For each reading of an editable field, never of a password field. A terminal's text is only counted. */
  observe(snapshot: FocusSnapshot, { isTerminal = false, unreadKeys = 0, lastTypedAt = 0 } = {}): void {
    const { text, windowTitle, controlName, controlType, capturedAt: readAt } = snapshot
    const control = [this.#foreground().hwnd, controlName, controlType].map((part) => part ?? '').join('|')
    const known = this.#field?.control === control ? this.#field : null
    // Editors change their title with the text: "*Letter", "Dear Anna - Notes".
    const isSame = known && (known.title === windowTitle || isTyped(known.text, text, unreadKeys))
    if (!isSame) this.flush()
    // Of a new field only the key strokes tell what wasn't there before.
    const previous = isSame ? known.text : textBeforeKeys(snapshot, unreadKeys)
    this.#field = { control, title: windowTitle, text, readAt }
    const delta = computeTypedDelta(previous, text)
    if (delta.replaced && this.#run && this.expectedInserts.isWaiting) this.#run.latest = text
    else if (delta.replaced) this.flush(previous)
    else if (delta.insertedChars === 0) this.#followDeletion(previous, text, lastTypedAt > (known?.readAt ?? 0))
    else {
      const { insertedChars: chars, insertedWords: words, insertedSentences: sentences } = delta
      this.#count({ chars, words, sentences })
      if (!isTerminal) this.#followInsertion(previous, text, windowTitle ?? this.#foreground().windowTitle)
    }
  }

  /** Learns what is pending, up to the given state of the field, behind which more may have been typed. */
  flush(latest = this.#run?.latest, { isCut = false } = {}): void {
    const run = this.#run
    this.discard()
    if (!run || latest === undefined || !mayLearn()) return
    const { insertedText } = computeTypedDelta(run.baseline, latest, { keepText: true })
    if (insertedText) this.#learn(insertedText, run, isCut)
  }

  discard(): void {
    clearTimeout(this.#timer)
    this.#run = null
  }

  /** The next reading of any field is only a beginning. */
  forgetField(): void {
    this.#field = null
  }

  #followDeletion(previous: string, text: string, isCut: boolean): void {
    if (!this.#run) return
    // What the program takes back to mend it was never meant.
    if (this.expectedInserts.isWaiting) {
      this.#run.latest = text
      return
    }
    // The message was sent, or the field cleared.
    if (text === '' || text.length < this.#run.baseline.length) this.flush(previous, { isCut })
    else this.#run.latest = text
  }

  #followInsertion(previous: string, text: string, windowTitle: string | null): void {
    if (!mayLearn() && !this.expectedInserts.isWaiting) return
    const span = diffInsertionSpan(previous, text)
    const own = this.expectedInserts.cutFrom(span.text, previous, text, span)
    if (!mayLearn()) return
    const surface = { appName: this.#foreground().appName, windowTitle }
    if (own !== span.text) {
      // What the program has just mended no longer stands there.
      if (text.includes(previous.trim())) this.flush(withoutWordGoneOn(previous, span))
      else this.discard()
      if (own) this.#learn(own, surface)
      return
    }
    this.#run ??= { baseline: previous, latest: text, ...surface }
    this.#run.latest = text
    if (text.length - this.#run.baseline.length >= LONGEST_RUN) this.#learnFinished(this.#run)
    // The end of a sentence waits too: its words may be mended in the pause.
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.flush(), IDLE_FLUSH_MS).unref()
  }

  /** Of somebody who types without a pause: the last sentence isn't over yet. */
  #learnFinished(run: TypedRun): void {
    const { end, text: typed } = diffInsertionSpan(run.baseline, run.latest)
    const last = typed.split(SENTENCE_BREAK).at(-1) ?? ''
    // A longer one would pass for a paste.
    const open = last.length < LONGEST_RUN ? last : openWord(last)
    const finished = run.latest.slice(0, end - open.length) + run.latest.slice(end)
    this.flush(finished, { isCut: open !== last })
    this.#run = { ...run, baseline: finished }
  }

  #learn(text: string, { appName, windowTitle }: Pick<TypedRun, 'appName' | 'windowTitle'>, isCut = false): void {
    learnText(text, { appName, windowTitle, source: 'typed' }, { isCut })
  }
}

/** A word that a suggestion ends is learned with the suggestion. */
function withoutWordGoneOn(previous: string, { start, text }: InsertionSpan): string {
  const begun = /^[\p{L}\p{M}\p{N}]/u.test(text) ? openWord(previous.slice(0, start)) : ''
  return previous.slice(0, start - begun.length) + previous.slice(start)
}

function isTyped(previous: string, text: string, keys: number): boolean {
  return text.length >= previous.length && diffInsertionSpan(previous, text).text.length <= keys
}

function textBeforeKeys({ text, caretOffset }: FocusSnapshot, keys: number): string {
  if (caretOffset === null) return text
  const before = withoutLastKeys(text.slice(0, caretOffset), keys)
  return before === null ? text : before + text.slice(caretOffset)
}
