import { EventEmitter } from 'node:events'
import type { SuggestionCorrection } from '../../shared/popups/payloads.ts'
import { SUGGESTION_DEFAULTS, type SuggestionSkipReason } from '../../shared/suggestions/policy.ts'
import type {
  SuggestionCandidate,
  SuggestionProvenance,
  SuggestionState,
} from '../../shared/typing/suggestion-state.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'

/** Where suggestions are shown, and for which field. */
export type SuggestionPlace = Pick<TypedContext, 'anchor' | 'anchorKind' | 'appName' | 'windowTitle' | 'windowHandle'>

/** The text as it was read last, and when that came. */
export interface LatestText {
  context: TypedContext | null
  at: number
}

/** One set of suggestions, all for the same text. */
interface SuggestionSession {
  candidates: SuggestionCandidate[]
  activeIndex: number
  /** The text before the caret that they go on with. */
  generatedFor: string
  /** How many there may become. */
  targetTotal: number
  provenance: SuggestionProvenance | null
  correction: SuggestionCorrection | null
  /** Its row in the history. */
  recordId: string | null
}

/** A generation that is under way. Whoever replaces or ends it aborts it, and its late results count no more. */
export interface GenerationRun {
  readonly abort: AbortController
  phase: 'first' | 'filling'
}

const NOTICE_MS = 1000

const log = getLogger('SuggestionService')

const noSession = (): SuggestionSession => ({
  candidates: [],
  activeIndex: 0,
  generatedFor: '',
  targetTotal: 0,
  provenance: null,
  correction: null,
  recordId: null,
})

interface BoardEvents {
  updated: []
  cleared: [event: { reason: SuggestionSkipReason }]
  'state-changed': []
}

/** What the user is shown. Everything that makes, takes or ends suggestions meets here. */
export class SuggestionBoard extends EventEmitter<BoardEvents> {
  session = noSession()
  place: SuggestionPlace | null = null
  run: GenerationRun | null = null
  /** Of the first suggestion, while it is being written. */
  partialText = ''
  isWarmingUp = false
  isAccepting = false
  lastSkipReason: SuggestionSkipReason | null = null
  notice: SuggestionState['notice'] = null
  #quietUntil = 0
  #isPending = false
  #pendingTimer: NodeJS.Timeout | undefined
  #lifetime: NodeJS.Timeout | undefined
  #noticeTimer: NodeJS.Timeout | undefined

  get isVisible(): boolean {
    return this.session.candidates.length > 0
  }

  /** A placeholder says that a suggestion is about to be made. It doesn't keep one from being made. */
  get isPending(): boolean {
    return this.#isPending
  }

  /** A model may also be loading with nothing on the screen. */
  get isShowingWarmUp(): boolean {
    return this.isWarmingUp && this.place !== null
  }

  get isPresenting(): boolean {
    return this.isVisible || this.run !== null || this.isShowingWarmUp || this.partialText !== ''
  }

  /** Something of it is on the screen, and its keys have a meaning. */
  get isOnScreen(): boolean {
    return Boolean(this.place?.anchor) && (this.isPresenting || this.#isPending)
  }

  isQuiet(now: number): boolean {
    return now < this.#quietUntil
  }

  /** Begins with nothing, or with these suggestions. */
  open(place: SuggestionPlace, session: Partial<SuggestionSession> = {}): void {
    this.clearPending(false)
    this.#clearNotice()
    this.place = placeOf(place)
    this.session = { ...noSession(), ...session }
    this.partialText = ''
    this.isWarmingUp = false
    this.lastSkipReason = null
    this.show()
  }

  /** After every change of what is shown: it stays for a while without another one. */
  show(): void {
    clearTimeout(this.#lifetime)
    this.#lifetime = setTimeout(() => {
      log.debug('제안 표시 수명 만료 — 자동으로 닫는다')
      this.dismiss('stale')
    }, SUGGESTION_DEFAULTS.visibleTtlMs).unref()
    this.emit('updated')
  }

  /** Says that the model is being loaded, for as long as the text stays as it is. */
  showWarmUp(place: SuggestionPlace, generatedFor: string): void {
    this.#clearNotice()
    this.session = { ...noSession(), generatedFor }
    this.isWarmingUp = true
    this.place = placeOf(place)
    clearTimeout(this.#lifetime)
    this.emit('updated')
  }

  endWarmUp(): void {
    this.isWarmingUp = false
    if (!this.isPresenting && !this.#isPending && !this.notice) this.place = null
    this.emit('updated')
  }

  showPending(place: SuggestionPlace): void {
    if (this.#isPending) return
    this.#clearNotice()
    this.#isPending = true
    this.place = placeOf(place)
    this.#pendingTimer = setTimeout(() => this.clearPending(), SUGGESTION_DEFAULTS.presenceMaxMs).unref()
    this.emit('updated')
  }

  clearPending(isAnnounced = true): void {
    clearTimeout(this.#pendingTimer)
    if (!this.#isPending) return
    this.#isPending = false
    if (isAnnounced && !this.isPresenting) this.emit('updated')
  }

  dismiss(reason: SuggestionSkipReason): void {
    const { place } = this
    const wasShown = this.isPresenting || this.#isPending || this.notice !== null
    this.#clearNotice()
    this.clearPending(false)
    if (reason === 'dismissed') {
      this.#quietUntil = steadyNow() + SUGGESTION_DEFAULTS.userDismissQuietMs
      log.info(`사용자가 제안을 닫음 — ${SUGGESTION_DEFAULTS.userDismissQuietMs}ms 동안 재표시하지 않는다`)
    }
    clearTimeout(this.#lifetime)
    this.endRun()
    this.session = noSession()
    this.place = null
    this.partialText = ''
    this.isWarmingUp = false
    this.lastSkipReason = reason
    if (wasShown && reason === 'generation-failed' && place?.anchor) this.#showNotice(place)
    else if (wasShown || reason === 'dismissed') this.emit('cleared', { reason })
  }

  endRun(): void {
    this.run?.abort.abort()
    this.run = null
  }

  move(index: number): void {
    this.session.activeIndex = index
    this.show()
  }

  /** Says for a moment that nothing came, where the user was waiting for it. */
  #showNotice(place: SuggestionPlace): void {
    this.notice = 'no-suggestion'
    this.place = place
    this.#noticeTimer = setTimeout(() => {
      this.notice = null
      this.place = null
      this.emit('cleared', { reason: 'generation-failed' })
    }, NOTICE_MS).unref()
    this.emit('updated')
  }

  #clearNotice(): void {
    clearTimeout(this.#noticeTimer)
    this.notice = null
  }
}

function placeOf({ anchor, anchorKind, appName, windowTitle, windowHandle }: SuggestionPlace): SuggestionPlace {
  return { anchor, anchorKind, appName, windowTitle, windowHandle }
}
