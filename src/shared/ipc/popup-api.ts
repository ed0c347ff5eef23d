import type { BroadcastName, Channels, OneWayName, PayloadOf, Values } from './contract.ts'

export type HeardByPopup = {
  [Name in BroadcastName]: Channels[Name] extends { to: 'popup' | 'main-and-popup' } ? Name : never
}[BroadcastName]

/** What popup pages see as `popupAPI`. */
export interface PopupApi {
  send<Name extends OneWayName>(channel: Name, ...payload: Values<PayloadOf<Name>>): void
  on<Name extends HeardByPopup>(channel: Name, callback: (payload: PayloadOf<Name>) => void): () => void
}
