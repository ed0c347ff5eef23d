import type { IPCResult } from '../errors.ts'
import type { BroadcastChannel, OneWayChannel, RequestChannel } from './channel.ts'
import { CHANNELS, type Channels, type Values } from './contract.ts'

type Unsubscribe = () => void

type Member<Entry> =
  Entry extends RequestChannel<infer Argument, infer Answer>
    ? (...argument: Values<Argument>) => Promise<IPCResult<Answer>>
    : Entry extends OneWayChannel<infer Payload>
      ? (...payload: Values<Payload>) => void
      : Entry extends BroadcastChannel<infer Payload>
        ? (callback: (payload: Payload) => void) => Unsubscribe
        : never

/** Channels that only popups send or hear have no place in the main window's bridge. */
type InMainWindow = {
  [Name in keyof Channels]: Channels[Name] extends { from: 'popup' } | { to: 'popup' } ? never : Name
}[keyof Channels]

type MemberName<Name, Entry> = Name extends keyof typeof RENAMED
  ? (typeof RENAMED)[Name][1]
  : Name extends `${string}:${infer Verb}`
    ? Entry extends { kind: 'broadcast' }
      ? `on${Capitalize<Verb>}`
      : Verb
    : never
type AreaName<Name> = Name extends keyof typeof RENAMED
  ? (typeof RENAMED)[Name][0]
  : Name extends `${infer Area}:${string}`
    ? Area
    : never
type AllAreas = { [Name in InMainWindow as AreaName<Name>]: unknown }

type Forwarded = {
  [Area in keyof AllAreas]: {
    [Name in InMainWindow as AreaName<Name> extends Area ? MemberName<Name, Channels[Name]> : never]: Member<
      Channels[Name]
    >
  }
}

/** What the main window's pages see as `desktopApi`. */
export type DesktopApi = Omit<Forwarded, 'context' | 'rag' | 'zaredAction' | 'fileTranscription' | 'llm'> & {
  platform: string
  llm: Omit<Forwarded['llm'], 'getPremiumStatus' | 'onPremiumFallback'> & {
    premium: {
      getStatus: Forwarded['llm']['getPremiumStatus']
      onFallback: Forwarded['llm']['onPremiumFallback']
    }
  }
  context: Omit<Forwarded['context'], 'capture'> & {
    capture(captureSelectedText: boolean): ReturnType<Forwarded['context']['capture']>
  }
  rag: Omit<Forwarded['rag'], 'reindex'> & { reindex(documentId: string): ReturnType<Forwarded['rag']['reindex']> }
  zaredAction: Omit<Forwarded['zaredAction'], 'setEnabled'> & {
    setEnabled(enabled: boolean): ReturnType<Forwarded['zaredAction']['setEnabled']>
  }
  fileTranscription: Forwarded['fileTranscription'] & { getPathForFile(file: unknown): string }
}

/** The members whose area or name does not follow from the channel's. */
const RENAMED = {
  'llm:premium:getStatus': ['llm', 'getPremiumStatus'],
  'llm:premium:fallback': ['llm', 'onPremiumFallback'],
  'system-audio:enable-loopback': ['caption', 'enableLoopback'],
  'system-audio:disable-loopback': ['caption', 'disableLoopback'],
  'caption:systemAudioData': ['caption', 'sendSystemAudioData'],
  'zaredConversation:ttsStarted': ['zaredConversation', 'onTTSStarted'],
  'zaredConversation:ttsFinished': ['zaredConversation', 'onTTSFinished'],
} as const

/** What the shell offers a bridge script; handed in, so that the table can be tested without a window. */
export interface BridgeTransport {
  platform: string
  request(channel: string, argument?: unknown): Promise<unknown>
  send(channel: string, ...values: unknown[]): void
  subscribe(channel: string, listener: (...values: unknown[]) => void): Unsubscribe
  pathForFile(file: unknown): string
}

// biome-ignore lint/suspicious/noExplicitAny: members are built by name and typed by DesktopApi
type Namespaces = Record<string, Record<string, any>>

export function createDesktopApi(transport: BridgeTransport): DesktopApi {
  const api: Namespaces = {}
  for (const [name, entry] of Object.entries(CHANNELS)) {
    const member = forwarder(transport, name, entry)
    if (!member) continue
    const [area, key] = placeOf(name, entry.kind === 'broadcast')
    api[area] ??= {}
    api[area][key] = member
  }

  const { llm = {}, context = {}, rag = {}, zaredAction = {}, fileTranscription = {} } = api
  llm.premium = { getStatus: llm.getPremiumStatus, onFallback: llm.onPremiumFallback }
  delete llm.getPremiumStatus
  delete llm.onPremiumFallback
  const { capture } = context
  context.capture = (captureSelectedText: boolean) => capture({ captureSelectedText })
  const { addDocument, reindex } = rag
  rag.addDocument = (document: unknown = {}) => addDocument(document)
  rag.reindex = (documentId: string) => reindex({ documentId })
  const { setEnabled } = zaredAction
  zaredAction.setEnabled = (enabled: boolean) => setEnabled({ enabled })
  fileTranscription.getPathForFile = (file: unknown) => transport.pathForFile(file)

  return { platform: transport.platform, ...api } as unknown as DesktopApi
}

function placeOf(name: string, isBroadcast: boolean): readonly [area: string, member: string] {
  const renamed = RENAMED[name as keyof typeof RENAMED]
  if (renamed) return renamed
  const [area = '', verb = ''] = name.split(':')
  return [area, isBroadcast ? `on${verb.charAt(0).toUpperCase()}${verb.slice(1)}` : verb]
}

function forwarder(transport: BridgeTransport, name: string, entry: (typeof CHANNELS)[keyof Channels]) {
  switch (entry.kind) {
    case 'request':
      return (argument?: unknown) => transport.request(name, argument)
    case 'one-way':
      return entry.from === 'page' && ((payload?: unknown) => transport.send(name, payload))
    case 'broadcast':
      return (
        entry.to !== 'popup' &&
        ((callback: (payload: unknown) => void) => transport.subscribe(name, (payload) => callback(payload)))
      )
  }
}
