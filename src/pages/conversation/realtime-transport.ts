import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'
import { desktopApi } from '../desktop-api.ts'
import {
  parseServerEvent,
  REALTIME_DATA_CHANNEL_NAME,
  type RealtimeClientEvent,
  type RealtimeServerEvent,
} from './realtime-events.ts'

interface RealtimeAudioSink {
  /** Plays the stream; without one it falls silent. */
  setStream(stream: MediaStream | null): void
  dispose(): void
}

export interface RealtimeTransportDeps {
  getToken(): Promise<{ value: string; model: string }>
  openMicrophone(): Promise<MediaStream>
  createPeerConnection(): RTCPeerConnection
  postSdp(
    url: string,
    request: { body: string; headers: Record<string, string> },
  ): Promise<{ ok: boolean; status: number; text(): Promise<string> }>
  createAudioSink(): RealtimeAudioSink
  callsUrl?: string
}

class RealtimeAbortError extends Error {
  override readonly name = 'RealtimeAbortError'

  constructor() {
    super('realtime connect aborted')
  }
}

type Phase = 'new' | 'connecting' | 'open' | 'closed'

/** One spoken conversation with the realtime voice service, from its connection to its end. Used once. */
export class WebRtcRealtimeTransport {
  readonly #deps: RealtimeTransportDeps
  readonly #eventListeners = new Set<(event: RealtimeServerEvent) => void>()
  readonly #closedListeners = new Set<() => void>()
  readonly #opened = Promise.withResolvers<void>()
  #phase: Phase = 'new'
  #microphone: MediaStream | undefined
  #connection: RTCPeerConnection | undefined
  #channel: RTCDataChannel | undefined
  #sink: RealtimeAudioSink | undefined
  #reasonOfEnd: Error = new RealtimeAbortError()

  constructor(deps: RealtimeTransportDeps) {
    this.#deps = deps
    this.#opened.promise.catch(() => {})
  }

  readonly onEvent = (listener: (event: RealtimeServerEvent) => void) => subscribe(this.#eventListeners, listener)

  /** Hears only of a connection that was open and got lost. */
  readonly onClosed = (listener: () => void) => subscribe(this.#closedListeners, listener)

  async connect(signal: AbortSignal): Promise<void> {
    if (this.#phase !== 'new') throw new Error('realtime transport is single-use')
    this.#phase = 'connecting'
    const onAbort = () => this.close()
    signal.addEventListener('abort', onAbort)
    try {
      if (signal.aborted) this.close()
      await this.#connect()
    } catch (thrown) {
      this.close()
      throw thrown
    } finally {
      signal.removeEventListener('abort', onAbort)
    }
  }

  send(event: RealtimeClientEvent): boolean {
    if (this.#phase !== 'open' || this.#channel?.readyState !== 'open') return false
    this.#channel.send(JSON.stringify(event))
    return true
  }

  close(): void {
    this.#phase = 'closed'
    this.#release()
  }

  async #connect(): Promise<void> {
    this.#checkWanted()
    const token = await this.#deps.getToken()
    this.#checkWanted()
    // Held before the check, which then lets go of it.
    this.#microphone = await this.#deps.openMicrophone()
    this.#checkWanted()

    const connection = this.#prepareConnection(this.#microphone)
    const offer = await connection.createOffer()
    this.#checkWanted()
    await connection.setLocalDescription(offer)
    this.#checkWanted()

    const url = this.#deps.callsUrl ?? SERVICE_ADDRESSES.realtimeVoiceCalls
    const answer = await this.#deps.postSdp(`${url}?model=${encodeURIComponent(token.model)}`, {
      body: offer.sdp ?? '',
      headers: { Authorization: `Bearer ${token.value}`, 'Content-Type': 'application/sdp' },
    })
    this.#checkWanted()
    const sdp = await answer.text()
    this.#checkWanted()
    if (!answer.ok)
      throw new VyraError(
        ErrorCode.ConversationRealtimeTokenFailed,
        `SDP exchange failed (${answer.status}): ${sdp.slice(0, 200)}`,
      ).because('error.serverFailed')
    await connection.setRemoteDescription({ type: 'answer', sdp })
    this.#checkWanted()
    if (this.#channel?.readyState === 'open') this.#onOpen()
    await this.#opened.promise
  }

  #prepareConnection(microphone: MediaStream): RTCPeerConnection {
    const connection = this.#deps.createPeerConnection()
    this.#connection = connection
    const [track] = microphone.getAudioTracks()
    if (track) connection.addTrack(track, microphone)
    const sink = this.#deps.createAudioSink()
    this.#sink = sink
    connection.ontrack = ({ streams }) => sink.setStream(streams[0] ?? null)
    connection.onconnectionstatechange = () => {
      const state = connection.connectionState
      if (state === 'failed' || state === 'closed') this.#onLost(`peer connection ${state}`)
    }
    const channel = connection.createDataChannel(REALTIME_DATA_CHANNEL_NAME)
    this.#channel = channel
    channel.onopen = () => this.#onOpen()
    channel.onclose = () => this.#onLost('data channel closed')
    channel.onmessage = ({ data }) => this.#onMessage(data)
    return connection
  }

  /** Anything may have ended the connection during a wait. */
  #checkWanted(): void {
    if (this.#phase !== 'closed') return
    this.#release()
    throw this.#reasonOfEnd
  }

  #onOpen(): void {
    if (this.#phase !== 'connecting') return
    this.#phase = 'open'
    this.#opened.resolve()
  }

  #onMessage(data: unknown): void {
    const event = this.#phase === 'closed' ? undefined : parseServerEvent(data)
    if (event) for (const listener of [...this.#eventListeners]) listener(event)
  }

  #onLost(reason: string): void {
    if (this.#phase === 'closed' || this.#phase === 'new') return
    const wasOpen = this.#phase === 'open'
    this.#phase = 'closed'
    this.#reasonOfEnd = new Error(`Realtime connection lost: ${reason}`)
    this.#release()
    if (wasOpen) for (const listener of [...this.#closedListeners]) listener()
  }

  /** What arrives after a release is found by the next one, so that no microphone stays open. */
  #release(): void {
    const channel = this.#channel
    const connection = this.#connection
    const microphone = this.#microphone
    const sink = this.#sink
    this.#channel = undefined
    this.#connection = undefined
    this.#microphone = undefined
    this.#sink = undefined
    if (channel) {
      channel.onopen = channel.onclose = channel.onmessage = null
      channel.close()
    }
    if (connection) {
      connection.ontrack = connection.onconnectionstatechange = null
      connection.close()
    }
    for (const track of microphone?.getTracks() ?? []) track.stop()
    sink?.setStream(null)
    sink?.dispose()
    this.#opened.reject(this.#reasonOfEnd)
  }
}

export function createWindowRealtimeTransport(): WebRtcRealtimeTransport {
  return new WebRtcRealtimeTransport({
    async getToken() {
      const answer = await desktopApi.zaredConversation.getRealtimeToken({})
      if (!answer.success) throw VyraError.fromJSON(answer.error)
      return answer.data
    },
    openMicrophone: () => navigator.mediaDevices.getUserMedia({ audio: true }),
    createPeerConnection: () => new RTCPeerConnection(),
    postSdp: (url, request) => fetch(url, { method: 'POST', ...request }),
    createAudioSink: createWindowAudioSink,
  })
}

function createWindowAudioSink(): RealtimeAudioSink {
  const player = document.createElement('audio')
  player.autoplay = true
  return {
    setStream(stream) {
      player.srcObject = stream
    },
    dispose() {
      player.srcObject = null
      player.remove()
    },
  }
}

function subscribe<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
