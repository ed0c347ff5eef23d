import { ErrorCode, errorFrom, type Failure } from '../../shared/errors.ts'
import { Observable } from '../observable.ts'
import { REALTIME_SESSION_UPDATE, RESPONSE_CANCEL, userTextEvents } from './realtime-events.ts'
import {
  appendUserMessage,
  defaultRealtimeModelContext,
  flushAssistantMessage,
  INITIAL_REALTIME_MODEL,
  type RealtimeConversationModel,
  type RealtimeModelContext,
  reduceRealtimeServerEvent,
} from './realtime-model.ts'
import type { WebRtcRealtimeTransport } from './realtime-transport.ts'

type RealtimeConnectionState = 'idle' | 'connecting' | 'live' | 'error'
type RealtimeStartResult = 'live' | 'failed' | 'cancelled'

interface RealtimeSessionSnapshot extends RealtimeConversationModel {
  connectionState: RealtimeConnectionState
}

/** A service that answers no faster is none to talk with. */
const CONNECT_LIMIT_MS = 20_000

export type RealtimeTransport = Pick<WebRtcRealtimeTransport, 'connect' | 'send' | 'close' | 'onEvent' | 'onClosed'>

/** One realtime conversation of the page. Each connection has a transport of its own, and only the latest counts. */
export class RealtimeSessionController extends Observable<RealtimeSessionSnapshot> {
  readonly #createTransport: () => RealtimeTransport
  readonly #context: RealtimeModelContext
  #transport: RealtimeTransport | null = null
  #attempt: AbortController | null = null
  #starting: Promise<RealtimeStartResult> | null = null
  /** Typed while the connection was being made. */
  #unsent: string[] = []

  constructor(createTransport: () => RealtimeTransport, context: RealtimeModelContext = defaultRealtimeModelContext) {
    super({ ...INITIAL_REALTIME_MODEL, connectionState: 'idle' })
    this.#createTransport = createTransport
    this.#context = context
  }

  start(): Promise<RealtimeStartResult> {
    if (this.getState().connectionState === 'live' && this.#transport) return Promise.resolve('live')
    if (this.#starting) return this.#starting
    const starting = this.#connect().finally(() => {
      if (this.#starting === starting) this.#starting = null
    })
    this.#starting = starting
    return starting
  }

  /** The messages stay. */
  stop(): void {
    const transport = this.#transport
    this.#attempt?.abort()
    this.#starting = null
    this.#unsent = []
    this.#end({ connectionState: 'idle' })
    transport?.close()
  }

  sendText(text: string): void {
    const transport = this.#transport
    const { connectionState } = this.getState()
    if (!transport) return
    if (connectionState === 'connecting') {
      this.#unsent.push(text)
    } else {
      const [item, request] = userTextEvents(text)
      if (connectionState !== 'live' || !transport.send(item)) return
      transport.send(request)
    }
    this.publish(appendUserMessage(this.getState(), text, this.#context))
  }

  /** What a failed start has left, for another way to answer it. */
  takeUnsent(): string[] {
    return this.#unsent.splice(0)
  }

  cancelResponse(): void {
    if (this.getState().connectionState !== 'live' || !this.#transport?.send(RESPONSE_CANCEL)) return
    this.publish({ ...flushAssistantMessage(this.getState(), this.#context), conversationState: 'listening' })
  }

  /** The service itself still remembers them. */
  clearMessages(): void {
    this.publish({ messages: [] })
  }

  async #connect(): Promise<RealtimeStartResult> {
    const attempt = new AbortController()
    const transport = this.#createTransport()
    const isHeld = () => this.#transport === transport
    const isCurrent = () => isHeld() && !attempt.signal.aborted
    let wasLost = false
    this.#attempt = attempt
    this.#transport = transport
    this.#unsent = []

    transport.onEvent((event) => {
      if (!isHeld()) return
      const before = this.getState()
      const after = reduceRealtimeServerEvent(before, event, this.#context)
      if (after !== before) this.publish(after)
    })
    transport.onClosed(() => {
      if (!isHeld()) return
      if (this.getState().connectionState === 'connecting') wasLost = true
      else this.#end({ connectionState: 'error' })
    })
    this.publish({ connectionState: 'connecting', error: null })

    let failure: Failure | undefined
    try {
      await withinLimit(transport.connect(attempt.signal), attempt.signal)
      if (wasLost) failure = describe('Realtime connection lost')
    } catch (thrown) {
      failure = describe(thrown)
    }
    if (!isCurrent() || failure !== undefined) transport.close()
    if (!isCurrent()) return 'cancelled'
    if (failure !== undefined) {
      this.#end({ connectionState: 'error', error: failure })
      return 'failed'
    }
    this.#attempt = null
    transport.send(REALTIME_SESSION_UPDATE)
    for (const event of this.takeUnsent().flatMap(userTextEvents)) transport.send(event)
    this.publish({ connectionState: 'live', conversationState: 'listening' })
    return 'live'
  }

  #end(outcome: Partial<RealtimeSessionSnapshot>): void {
    this.#transport = null
    this.#attempt = null
    this.publish({ ...flushAssistantMessage(this.getState(), this.#context), conversationState: 'idle', ...outcome })
  }
}

/** Its parts may hang, and then hear neither of an abort nor of a close. */
function withinLimit(connected: Promise<void>, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Realtime connection timed out')), CONNECT_LIMIT_MS)
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    connected.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

function describe(thrown: unknown): Failure {
  return errorFrom(thrown, ErrorCode.ConversationRealtimeTokenFailed).toJSON()
}
