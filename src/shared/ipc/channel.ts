/**
 * One entry of the contract between the processes. The payload types exist only for the compiler;
 * at run time an entry says its kind and who is at the other end.
 */
export interface RequestChannel<Argument, Answer> {
  readonly kind: 'request'
  /** A popup may send the same name as a one-way message. */
  readonly alsoFromPopup: boolean
  readonly types?: { argument: Argument; answer: Answer }
}

export interface OneWayChannel<Payload> {
  readonly kind: 'one-way'
  readonly from: 'page' | 'popup'
  readonly types?: { payload: Payload }
}

export type Receiver = 'main' | 'all' | 'popup' | 'main-and-popup'

export interface BroadcastChannel<Payload, To extends Receiver = Receiver> {
  readonly kind: 'broadcast'
  readonly to: To
  readonly types?: { payload: Payload }
}

/** A page asks, the main process answers with an `IPCResult<Answer>`. */
export function request<Argument = void, Answer = void>(
  options: { alsoFromPopup?: boolean } = {},
): RequestChannel<Argument, Answer> {
  return { kind: 'request', alsoFromPopup: options.alsoFromPopup ?? false }
}

/** A page tells, nothing comes back. */
export function oneWay<Payload = void>(from: 'page' | 'popup'): OneWayChannel<Payload> {
  return { kind: 'one-way', from }
}

/** The main process tells its windows. */
export function broadcast<Payload = void, To extends Receiver = Receiver>(to: To): BroadcastChannel<Payload, To> {
  return { kind: 'broadcast', to }
}
