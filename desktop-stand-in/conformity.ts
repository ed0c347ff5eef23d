import type { EventEmitter } from 'node:events'

/** The members of `Real` that `StandIn` answers too. Event methods are left to Node's emitter. */
type Answered<StandIn, Real> = Pick<Real, Exclude<keyof StandIn & keyof Real, keyof EventEmitter>>

/** Fails the type check when a member differs from the one that Electron documents. */
export type Conforms<StandIn extends Answered<StandIn, Real>, Real> = StandIn
