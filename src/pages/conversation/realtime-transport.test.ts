import { expect, test, vi } from 'vitest'
import { type RealtimeTransportDeps, WebRtcRealtimeTransport } from './realtime-transport.ts'

vi.mock('../desktop-api.ts', () => ({ desktopApi: {} }))

function makeDeps() {
  const track = { stop: vi.fn() }
  const channel = { readyState: 'connecting', send: vi.fn(), close: vi.fn() } as unknown as RTCDataChannel
  const connection = {
    connectionState: 'new',
    addTrack: vi.fn(),
    createDataChannel: () => channel,
    createOffer: async () => ({ type: 'offer', sdp: 'offered' }),
    setLocalDescription: async () => {},
    setRemoteDescription: vi.fn(async () => {}),
    close: vi.fn(),
  } as unknown as RTCPeerConnection
  const sink = { setStream: vi.fn(), dispose: vi.fn() }
  const deps = {
    getToken: vi.fn(async () => ({ value: 'key', model: 'a/b c' })),
    openMicrophone: vi.fn(async () => ({ getAudioTracks: () => [track], getTracks: () => [track] }) as never),
    createPeerConnection: vi.fn(() => connection),
    postSdp: vi.fn(async () => ({ ok: true, status: 200, text: async () => 'answered' })),
    createAudioSink: () => sink,
    callsUrl: 'https://voice/calls',
  } satisfies RealtimeTransportDeps
  const open = () => {
    Object.assign(channel, { readyState: 'open' })
    channel.onopen?.({} as Event)
  }
  return { deps, track, channel, connection, sink, open }
}

test('offers once with the key, and hears events until the connection is lost', async () => {
  const { deps, track, channel, connection, sink, open } = makeDeps()
  const transport = new WebRtcRealtimeTransport(deps)
  const heard = vi.fn()
  const closed = vi.fn()
  transport.onEvent(heard)
  transport.onClosed(closed)
  const connecting = transport.connect(new AbortController().signal)
  await vi.waitUntil(() => channel.onopen)
  expect(transport.send({ type: 'early' })).toBe(false)
  open()
  await connecting
  expect(deps.postSdp).toHaveBeenCalledWith('https://voice/calls?model=a%2Fb%20c', {
    body: 'offered',
    headers: { Authorization: 'Bearer key', 'Content-Type': 'application/sdp' },
  })
  for (const data of ['no JSON', '[]', '1', 'null', '{"type":1}', '{"type":"a"}']) {
    channel.onmessage?.({ data } as MessageEvent)
  }
  expect(heard.mock.calls).toEqual([[{ type: 'a' }]])
  const { onclose } = channel
  Object.assign(connection, { connectionState: 'failed' })
  connection.onconnectionstatechange?.({} as Event)
  onclose?.call(channel, {} as Event)
  expect(closed).toHaveBeenCalledOnce()
  expect([track.stop, sink.dispose].map((end) => end.mock.calls.length)).toEqual([1, 1])
  await expect(transport.connect(new AbortController().signal)).rejects.toThrow('single-use')
})

test.each(['getToken', 'openMicrophone', 'postSdp'] as const)(
  'given up during %s, it closes the microphone',
  async (step) => {
    const { deps, track } = makeDeps()
    const given = new AbortController()
    const answer = deps[step].getMockImplementation() as () => Promise<never>
    deps[step].mockImplementation(async () => {
      given.abort()
      return answer()
    })
    await expect(new WebRtcRealtimeTransport(deps).connect(given.signal)).rejects.toThrow('realtime connect aborted')
    expect(track.stop).toHaveBeenCalledTimes(step === 'getToken' ? 0 : 1)
  },
)

test('a refusal names its status, and a loss its reason', async () => {
  const refused = makeDeps()
  refused.deps.postSdp.mockResolvedValue({ ok: false, status: 401, text: async () => 'x'.repeat(300) })
  const signal = new AbortController().signal
  await expect(new WebRtcRealtimeTransport(refused.deps).connect(signal)).rejects.toThrow(
    `SDP exchange failed (401): ${'x'.repeat(200)}`,
  )
  expect(refused.track.stop).toHaveBeenCalled()

  const lost = makeDeps()
  const connecting = new WebRtcRealtimeTransport(lost.deps).connect(signal)
  await vi.waitUntil(() => vi.mocked(lost.connection.setRemoteDescription).mock.calls.length > 0)
  lost.channel.onclose?.({} as Event)
  await expect(connecting).rejects.toThrow('Realtime connection lost: data channel closed')
})
