import { randomUUID } from 'node:crypto'
import type { Server } from 'node:http'
import { createServer as createHttpServer } from 'node:http'
import { createServer as createHttpsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { arrayBuffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { Accounts } from './accounts.ts'
import { type Database, openDatabase, SERVICE } from './database.ts'
import { answerEdgeFunction } from './functions.ts'
import { attachRealtime } from './realtime.ts'
import { answerObject } from './storage.ts'
import { answerFunction, answerTable } from './tables.ts'

/** What goes wrong with one request. */
export interface Fault {
  /** The connection breaks before the server did anything, or after it did everything. */
  cut?: 'before' | 'after'
  status?: number
  /** What somebody between the two says in the server's place. */
  stranger?: () => Response
  delayMs?: number
  /** Nothing happens before this. */
  until?: Promise<void>
}

interface ReceivedRequest {
  method: string
  path: string
  userId: string | null
}

export interface Backend {
  url: string
  database: Database
  accounts: Accounts
  /** For the operator's own programs. */
  serviceKey: string
  requests: ReceivedRequest[]
  /** Decides about each request. */
  fault: ((request: ReceivedRequest) => Fault | undefined) | undefined
  rowCap: number
  /** Breaks every open realtime connection. */
  dropSockets(): void
  stop(): Promise<void>
}

interface BackendOptions {
  port?: number
  /** For programs that accept nothing but https. */
  certificate?: { key: string; cert: string }
  /** How much faster its clock runs, so that short tests reach what takes minutes. */
  clockSpeed?: number
}

export async function startBackend({ port = 0, certificate, clockSpeed = 1 }: BackendOptions = {}): Promise<Backend> {
  const database = await openDatabase(clockSpeed)
  const accounts = new Accounts(database)
  const backend: Omit<Backend, 'url' | 'dropSockets' | 'stop'> = {
    database,
    accounts,
    serviceKey: randomUUID(),
    requests: [],
    fault: undefined,
    rowCap: Number.POSITIVE_INFINITY,
  }

  const answer = async (method: string, url: URL, headers: Headers, bytes: Buffer<ArrayBuffer>): Promise<Response> => {
    const [, service, , name = '', ...rest] = url.pathname.split('/')
    const isService = headers.get('authorization') === `Bearer ${backend.serviceKey}`
    const userId = isService ? SERVICE : accounts.userOf(headers)
    const request = { method, url, headers, body: bytes.toString(), userId, rowCap: backend.rowCap }
    if (service === 'auth') return accounts.answer(name, url, headers, request.body)
    if (service === 'storage') return answerObject(database, [name, ...rest], { ...request, bytes })
    if (headers.get('authorization')?.includes('.') && !userId) {
      return Response.json({ code: 'PGRST303', message: 'JWT expired' }, { status: 401 })
    }
    if (service === 'functions')
      return userId ? answerEdgeFunction(name, headers, bytes) : new Response(null, { status: 401 })
    if (service !== 'rest') return new Response(null, { status: 404 })
    return name === 'rpc' ? answerFunction(database, rest[0] ?? '', request) : answerTable(database, name, request)
  }

  const handle: Parameters<typeof createHttpServer>[1] = async (incoming, outgoing) => {
    const url = new URL(incoming.url ?? '/', 'http://backend')
    const headers = new Headers(incoming.headers as Record<string, string>)
    const bytes = Buffer.from(await arrayBuffer(incoming))
    const { method = 'GET' } = incoming
    const received = { method, path: url.pathname, userId: accounts.userOf(headers) }
    backend.requests.push(received)
    const fault = backend.fault?.(received)
    if (fault?.delayMs) await pause(fault.delayMs)
    await fault?.until
    if (fault?.cut === 'before') return incoming.socket.destroy()
    const outOfOrder = fault?.status && Response.json({ message: 'Out of order' }, { status: fault.status })
    const response = fault?.stranger?.() || outOfOrder || (await answer(method, url, headers, bytes))
    if (fault?.cut === 'after') return incoming.socket.destroy()
    outgoing.writeHead(response.status, Object.fromEntries(response.headers))
    outgoing.end(Buffer.from(await response.arrayBuffer()))
  }
  const server: Server = certificate ? createHttpsServer(certificate, handle) : createHttpServer(handle)
  const dropSockets = attachRealtime(
    server,
    database,
    () => !backend.fault?.({ method: 'WS', path: '', userId: null })?.cut,
  )
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve))
  const address = server.address() as AddressInfo
  return Object.assign(backend, {
    url: `${certificate ? 'https' : 'http'}://127.0.0.1:${address.port}`,
    dropSockets,
    async stop() {
      dropSockets()
      server.closeAllConnections()
      server.close()
      await database.close()
    },
  })
}
