/**
 * One entry of the contract between the processes. The payload types exist only for the compiler;
 * at run time an entry says its kind and who is at the other end.
 */
export interface RequestChannel<Argument, Answer> {
  readonly kind: 'request'
  readonly types?: { argument: Argument; answer: Answer }
}

export interface OneWayChannel<Payload> {
  readonly kind: 'one-way'
  readonly from: 'page' | 'popup'
  readonly types?: { payload: Payload }
}

type Receiver = 'main' | 'all' | 'popup' | 'main-and-popup'

export interface BroadcastChannel<Payload, To extends Receiver = Receiver> {
  readonly kind: 'broadcast'
  readonly to: To
  readonly types?: { payload: Payload }
}

/** Where a page's way to a channel differs from `desktopApi.area.verb(argument)`. */
export interface BridgeException {
  /** The member's own path. */
  readonly as?: string
  /** The member takes the value of this one field, not the record around it. */
  readonly takesOnly?: string
  readonly whenOmitted?: unknown
  /** A popup may send the request's name as a one-way message. */
  readonly alsoFromPopup?: true
}

/** Puts an exception on the entry that it is about. */
export function bridged<const Exception extends BridgeException, Entry>(
  exception: Exception,
  entry: Entry,
): Entry & { readonly bridge: Exception } {
  return { ...entry, bridge: exception }
}

/** A page asks, the main process answers with an `IPCResult<Answer>`. */
export function request<Argument = void, Answer = void>(): RequestChannel<Argument, Answer> {
  return { kind: 'request' }
}

/** Marks what is served or sent, but no page asks for or hears yet: whoever gives it a way in takes the mark off. */
export function withoutPage<Entry>(entry: Entry): Entry & { readonly page: 'none' } {
  return { ...entry, page: 'none' }
}

/** A page tells, nothing comes back. */
export function oneWay<Payload = void>(from: 'page' | 'popup'): OneWayChannel<Payload> {
  return { kind: 'one-way', from }
}

export function toMainWindow<Payload>(): BroadcastChannel<Payload, 'main'> {
  return { kind: 'broadcast', to: 'main' }
}

export function toPopup<Payload>(): BroadcastChannel<Payload, 'popup'> {
  return { kind: 'broadcast', to: 'popup' }
}

export function toMainWindowAndPopup<Payload>(): BroadcastChannel<Payload, 'main-and-popup'> {
  return { kind: 'broadcast', to: 'main-and-popup' }
}

export function toAllWindows<Payload>(): BroadcastChannel<Payload, 'all'> {
  return { kind: 'broadcast', to: 'all' }
}
