/** What the realtime voice service and the page tell each other, as JSON on one data channel. */
export interface RealtimeServerEvent {
  type: string
  delta?: unknown
  transcript?: unknown
  error?: { message?: unknown }
}

export type RealtimeClientEvent = { type: string } & Record<string, unknown>

export const REALTIME_DATA_CHANNEL_NAME = 'oai-events'

/** Sent first on every connection: has the user's own speech written down as well. */
export const REALTIME_SESSION_UPDATE: RealtimeClientEvent = {
  type: 'session.update',
  session: { type: 'realtime', audio: { input: { transcription: { model: 'whisper-1' } } } },
}

export const RESPONSE_CANCEL: RealtimeClientEvent = { type: 'response.cancel' }

export function userTextEvents(text: string): [item: RealtimeClientEvent, request: RealtimeClientEvent] {
  const item = { type: 'message', role: 'user', content: [{ type: 'input_text', text }] }
  return [{ type: 'conversation.item.create', item }, { type: 'response.create' }]
}

export function parseServerEvent(data: unknown): RealtimeServerEvent | undefined {
  if (typeof data !== 'string') return undefined
  try {
    const event = JSON.parse(data)
    return typeof event?.type === 'string' ? event : undefined
  } catch {
    return undefined
  }
}
