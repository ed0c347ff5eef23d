import type { Server } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Database } from './database.ts'

interface Subscription {
  id: number
  event: string
  schema: string
  table: string
  filter?: string
}

type Message = [joinRef: string | null, ref: string | null, topic: string, event: string, payload: unknown]

/** Tells the open channels which of their account's tables changed. */
export function attachRealtime(server: Server, database: Database, isOnline: () => boolean): () => void {
  const sockets = new WebSocketServer({ server, path: '/realtime/v1/websocket' })
  const channels = new Map<WebSocket, Map<string, Subscription[]>>()
  const send = (socket: WebSocket, ...message: Message) => socket.send(JSON.stringify(message))

  sockets.on('connection', (socket) => {
    if (!isOnline()) return socket.terminate()
    const topics = new Map<string, Subscription[]>()
    channels.set(socket, topics)
    socket.on('close', () => channels.delete(socket))
    socket.on('message', (data) => {
      const [joinRef, ref, topic, event, payload] = JSON.parse(String(data)) as Message
      let response = {}
      if (event === 'phx_join') {
        const { config } = payload as { config: { postgres_changes?: Omit<Subscription, 'id'>[] } }
        const subscriptions = (config.postgres_changes ?? []).map((wanted, id) => ({ ...wanted, id: id + 1 }))
        topics.set(topic, subscriptions)
        response = { postgres_changes: subscriptions }
      }
      if (event === 'phx_leave') topics.delete(topic)
      if (event !== 'access_token') send(socket, joinRef, ref, topic, 'phx_reply', { status: 'ok', response })
    })
  })

  database.onChange(({ table, type, user_id: userId }) => {
    for (const [socket, topics] of channels) {
      for (const [topic, subscriptions] of topics) {
        const ids = subscriptions
          .filter((wanted) => wanted.table === table && (!wanted.filter || wanted.filter === `user_id=eq.${userId}`))
          .map(({ id }) => id)
        const commit = { schema: 'public', table, type, commit_timestamp: new Date().toISOString() }
        const data = { ...commit, columns: [], record: { user_id: userId }, old_record: {}, errors: null }
        if (ids.length > 0) send(socket, null, null, topic, 'postgres_changes', { ids, data })
      }
    }
  })
  return () => {
    for (const socket of sockets.clients) socket.terminate()
  }
}
