import type { BridgeException, BroadcastChannel, OneWayChannel, RequestChannel } from './channel.ts'
import { appChannels } from './channels/app.ts'
import { captionsChannels } from './channels/captions.ts'
import { cloudChannels } from './channels/cloud.ts'
import { conversationChannels } from './channels/conversation.ts'
import { dictationChannels } from './channels/dictation.ts'
import { dictionaryChannels } from './channels/dictionary.ts'
import { keysChannels } from './channels/keys.ts'
import { knowledgeChannels } from './channels/knowledge.ts'
import { languageChannels } from './channels/language.ts'
import { meetingsChannels } from './channels/meetings.ts'
import { recordsChannels } from './channels/records.ts'
import { screenOcrChannels } from './channels/screen-ocr.ts'
import { settingsChannels } from './channels/settings.ts'
import { speechChannels } from './channels/speech.ts'
import { typingChannels } from './channels/typing.ts'
import { updatesChannels } from './channels/updates.ts'

/**
 * Every channel between the main process and the pages, by area. The typed request handlers, the
 * broadcasts and both bridges are made from this table: a new request is one line in its area's file.
 */
const CONTRACT = {
  ...appChannels,
  ...captionsChannels,
  ...cloudChannels,
  ...conversationChannels,
  ...dictationChannels,
  ...dictionaryChannels,
  ...keysChannels,
  ...knowledgeChannels,
  ...languageChannels,
  ...meetingsChannels,
  ...recordsChannels,
  ...screenOcrChannels,
  ...settingsChannels,
  ...speechChannels,
  ...typingChannels,
  ...updatesChannels,
} as const

type Areas = typeof CONTRACT
/** All channels in one flat record from channel name to its entry. */
export type Channels = UnionToIntersection<Areas[keyof Areas]>

type NamesOf<Kind> = { [Name in keyof Channels]: Channels[Name] extends Kind ? Name : never }[keyof Channels]
// biome-ignore lint/suspicious/noExplicitAny: matches entries whatever their payload
type AnyOf = { request: RequestChannel<any, any>; oneWay: OneWayChannel<any>; broadcast: BroadcastChannel<any> }

export type RequestName = NamesOf<AnyOf['request']>
export type OneWayName = NamesOf<AnyOf['oneWay']> | NamesOf<{ bridge: { alsoFromPopup: true } }>
export type BroadcastName = NamesOf<AnyOf['broadcast']>

export type ArgumentOf<Name extends RequestName> =
  Channels[Name] extends RequestChannel<infer Argument, infer _> ? Argument : never
export type AnswerOf<Name extends RequestName> =
  Channels[Name] extends RequestChannel<infer _, infer Answer> ? Answer : never
export type PayloadOf<Name extends OneWayName | BroadcastName> = Channels[Name] extends
  | OneWayChannel<infer Payload>
  | BroadcastChannel<infer Payload>
  ? Payload
  : unknown

/** No value at all where a channel carries none; optional where it may carry none. */
export type Values<Payload> = [Payload] extends [void]
  ? []
  : undefined extends Payload
    ? [payload?: Payload]
    : [payload: Payload]

type UnionToIntersection<Union> = (Union extends unknown ? (value: Union) => void : never) extends (
  value: infer Intersection,
) => void
  ? Intersection
  : never

export const CHANNELS = Object.assign({}, ...Object.values(CONTRACT)) as Channels

/** What every entry looks like once the compiler needn't tell its payload. */
export type Entry = { readonly bridge?: BridgeException } & (
  | RequestChannel<unknown, unknown>
  | OneWayChannel<unknown>
  | BroadcastChannel<unknown>
)
