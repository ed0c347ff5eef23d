import type { IPCResult } from '../errors.ts'
import type { BroadcastChannel, OneWayChannel, RequestChannel } from './channel.ts'
import { CHANNELS, type Channels, type Entry, type Values } from './contract.ts'

type Unsubscribe = () => void

type Member<Channel> = Channel extends { bridge: { takesOnly: infer Field } } & RequestChannel<
  infer Argument,
  infer Answer
>
  ? (value: Required<Argument>[Field & keyof Argument]) => Promise<IPCResult<Answer>>
  : Channel extends RequestChannel<infer Argument, infer Answer>
    ? (...argument: Values<Argument>) => Promise<IPCResult<Answer>>
    : Channel extends OneWayChannel<infer Payload>
      ? (...payload: Values<Payload>) => void
      : Channel extends BroadcastChannel<infer Payload>
        ? (callback: (payload: Payload) => void) => Unsubscribe
        : never

type PathOf<Name, Channel> = Channel extends { bridge: { as: infer Path } }
  ? Path
  : Name extends `${infer Area}:${infer Verb}`
    ? `${Area}.${Channel extends { kind: 'broadcast' } ? `on${Capitalize<Verb>}` : Verb}`
    : never

/** Channels that only popups send or hear have no place here, nor have those that no page uses. */
type Members = {
  [Name in keyof Channels as Channels[Name] extends { from: 'popup' } | { to: 'popup' } | { page: 'none' }
    ? never
    : PathOf<Name, Channels[Name]>]: Member<Channels[Name]>
}

/** Turns the members' paths into records within records. */
type Tree<Flat> = {
  [Head in keyof Flat as Head extends `${infer Area}.${string}` ? Area : Head]: Head extends `${infer Area}.${string}`
    ? Tree<{ [Path in keyof Flat as Path extends `${Area}.${infer Rest}` ? Rest : never]: Flat[Path] }>
    : Flat[Head]
}

/** What the main window's pages see as `desktopApi`. */
export type DesktopApi = Tree<Members> & {
  platform: string
  fileTranscription: { getPathForFile(file: unknown): string }
}

/** What the shell offers a bridge script; handed in, so that the table can be tested without a window. */
export interface BridgeTransport {
  platform: string
  request(channel: string, argument?: unknown): Promise<unknown>
  send(channel: string, ...values: unknown[]): void
  subscribe(channel: string, listener: (...values: unknown[]) => void): Unsubscribe
  pathForFile(file: unknown): string
}

type Branch = { [name: string]: unknown }

export function createDesktopApi(transport: BridgeTransport): DesktopApi {
  const api: Branch = { platform: transport.platform }
  const place = (path: string, member: unknown) => {
    const names = path.split('.')
    const last = names.pop() ?? ''
    let branch = api
    for (const name of names) {
      branch[name] ??= {}
      branch = branch[name] as Branch
    }
    branch[last] = member
  }
  for (const [name, entry] of Object.entries<Entry>(CHANNELS)) {
    const member = forwarder(transport, name, entry)
    if (member) place(entry.bridge?.as ?? pathOf(name, entry), member)
  }
  place('fileTranscription.getPathForFile', (file: unknown) => transport.pathForFile(file))
  return api as DesktopApi
}

function pathOf(name: string, { kind }: Entry): string {
  const [area = '', verb = ''] = name.split(':')
  return `${area}.${kind === 'broadcast' ? `on${verb.charAt(0).toUpperCase()}${verb.slice(1)}` : verb}`
}

function forwarder(transport: BridgeTransport, name: string, entry: Entry) {
  const { takesOnly, whenOmitted } = entry.bridge ?? {}
  switch (entry.kind) {
    case 'request':
      return (argument: unknown = whenOmitted) =>
        transport.request(name, takesOnly ? { [takesOnly]: argument } : argument)
    case 'one-way':
      return entry.from === 'page' && ((payload?: unknown) => transport.send(name, payload))
    case 'broadcast':
      return (
        entry.to !== 'popup' &&
        ((callback: (payload: unknown) => void) => transport.subscribe(name, (payload) => callback(payload)))
      )
  }
}
