import { expect, test, vi } from 'vitest'
import type { RealtimeClientEvent, RealtimeServerEvent } from './realtime-events.ts'
import { RealtimeSessionController, type RealtimeTransport } from './realtime-session-controller.ts'

class Transport implements RealtimeTransport {
  sent: RealtimeClientEvent[] = []
  connected = Promise.withResolvers<void>()
  connect = vi.fn((signal: AbortSignal) => {
    signal.addEventListener('abort', () => this.connected.reject(new Error('aborted')))
    return this.connected.promise
  })
  send = (event: RealtimeClientEvent) => this.sent.push(event) > 0
  close = vi.fn()
  hear: (event: RealtimeServerEvent) => void = () => {}
  lose = () => {}
  onEvent = (listener: (event: RealtimeServerEvent) => void) => {
    this.hear = listener
    return () => {}
  }
  onClosed = (listener: () => void) => {
    this.lose = listener
    return () => {}
  }
}

function begin() {
  const transports: Transport[] = []
  const controller = new RealtimeSessionController(() => {
    const transport = new Transport()
    transports.push(transport)
    return transport
  })
  const started = controller.start()
  return { controller, started, transports, transport: transports[0] as Transport }
}
async function live() {
  const session = begin()
  session.transport.connected.resolve()
  expect(await session.started).toBe('live')
  return session
}
const contents = (controller: RealtimeSessionController) => controller.getState().messages.map(({ content }) => content)

test('what is typed while connecting is sent after the session update, in order', async () => {
  const { controller, started, transport, transports } = begin()
  controller.sendText('one')
  controller.sendText('two')
  expect([contents(controller), transport.sent]).toEqual([['one', 'two'], []])
  expect(controller.start()).toBe(started)
  transport.connected.resolve()
  await started
  const create = ['conversation.item.create', 'response.create']
  expect(transport.sent.map(({ type }) => type)).toEqual(['session.update', ...create, ...create])
  expect(transports).toHaveLength(1)
})

test('a reply streams, and what was said of it stays when it is cut off', async () => {
  const { controller, transport } = await live()
  transport.hear({ type: 'response.text.delta', delta: 'too early' })
  expect(controller.getState().streamingMsgId).toBeNull()
  transport.hear({ type: 'response.created' })
  expect(controller.getState().conversationState).toBe('thinking')
  transport.hear({ type: 'response.text.delta', delta: 'Half ' })
  transport.hear({ type: 'conversation.item.input_audio_transcription.completed', transcript: ' Hi ' })
  expect(controller.getState()).toMatchObject({ conversationState: 'speaking', streamingText: 'Half ' })
  controller.cancelResponse()
  expect(contents(controller)).toEqual(['Hi', 'Half'])
  transport.hear({ type: 'response.created' })
  transport.hear({ type: 'response.text.delta', delta: 'Lost' })
  transport.lose()
  expect(contents(controller)).toEqual(['Hi', 'Half', 'Lost'])
  expect(controller.getState()).toMatchObject({ connectionState: 'error', conversationState: 'idle', error: null })
})

test('a failed start says why, and hands on what was typed for it', async () => {
  const { controller, started, transport } = begin()
  controller.sendText('still to answer')
  transport.connected.reject(new Error('no token'))
  expect(await started).toBe('failed')
  expect(controller.getState()).toMatchObject({ connectionState: 'error', error: { message: 'no token' } })
  expect(controller.takeUnsent()).toEqual(['still to answer'])
  expect(transport.close).toHaveBeenCalled()
})

test('a stopped start changes nothing afterwards, whatever its transport still tells', async () => {
  const { controller, started, transport, transports } = begin()
  controller.stop()
  const next = controller.start()
  expect(await started).toBe('cancelled')
  transport.hear({ type: 'error' })
  transport.lose()
  expect(controller.getState()).toMatchObject({ connectionState: 'connecting', error: null })
  transports[1]?.connected.resolve()
  expect(await next).toBe('live')
})

test('a connection that hangs ends with its time, or at once with the wish to stop', async () => {
  vi.useFakeTimers()
  const transports: Transport[] = []
  const controller = new RealtimeSessionController(() => {
    const transport = new Transport()
    transport.connect = vi.fn(() => transport.connected.promise)
    transports.push(transport)
    return transport
  })
  const stopped = controller.start()
  controller.stop()
  expect(await stopped).toBe('cancelled')
  const tooSlow = controller.start()
  controller.sendText('still to answer')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(await tooSlow).toBe('failed')
  expect(transports[1]?.close).toHaveBeenCalled()
  expect(controller.getState().error?.message).toBe('Realtime connection timed out')
  expect(controller.takeUnsent()).toEqual(['still to answer'])
  vi.useRealTimers()
})
