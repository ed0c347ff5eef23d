import { beforeEach, expect, test, vi } from 'vitest'
import { float32ToPcm16 } from './pcm-pipeline.ts'
import { type CapturedStream, SystemAudioCaptureController, type SystemAudioPort } from './system-audio-capture.ts'

/** Everything that was opened and not given back. */
let open: Set<string>
let hasSound: boolean
let capture: () => Promise<void>
let port: SystemAudioPort
let controller: SystemAudioCaptureController
const getDisplayMedia = vi.fn()

beforeEach(() => {
  open = new Set()
  hasSound = true
  capture = async () => undefined
  const take = (name: string) => {
    expect(open).not.toContain(name)
    open.add(name)
  }
  const stream: CapturedStream = {
    dropVideoTracks: () => undefined,
    hasAudioTrack: () => hasSound,
    stop: () => open.delete('stream'),
  }
  getDisplayMedia.mockReset().mockImplementation(async () => {
    expect(open).toContain('loopback')
    await capture()
    take('stream')
    return stream
  })
  port = {
    enableLoopback: async () => take('loopback'),
    disableLoopback: async () => open.delete('loopback'),
    getDisplayMedia,
    createPcmPipeline() {
      take('pipeline')
      return { close: () => open.delete('pipeline') }
    },
  }
  controller = new SystemAudioCaptureController(port, { onPcm: () => undefined })
})

test('captures once however often it is started, and gives everything back', async () => {
  const first = controller.start()
  expect(controller.start()).toBe(first)
  await first
  await controller.start()
  expect(getDisplayMedia).toHaveBeenCalledOnce()
  expect([...open]).toEqual(['stream', 'pipeline'])
  controller.stop()
  controller.stop()
  expect([controller.getState(), ...open]).toEqual(['idle'])
})

test('a stop during a start takes it back, and the next start waits for that', async () => {
  const answer = Promise.withResolvers<void>()
  capture = () => answer.promise
  const first = controller.start()
  await vi.waitFor(() => expect(getDisplayMedia).toHaveBeenCalled())
  controller.stop()
  capture = async () => undefined
  const second = controller.start()
  await Promise.resolve()
  expect(getDisplayMedia).toHaveBeenCalledOnce()
  answer.resolve()
  await first
  await second
  expect([controller.getState(), ...open]).toEqual(['active', 'stream', 'pipeline'])
})

test.each([
  ['without sound', () => (hasSound = false), 'No audio track in loopback stream'],
  ['that is refused', () => (capture = () => Promise.reject(new Error('denied'))), 'denied'],
])('a capture %s leaves nothing running', async (_, arrange, message) => {
  arrange()
  await expect(controller.start()).rejects.toThrow(message)
  expect([controller.getState(), ...open]).toEqual(['idle'])
  hasSound = true
  capture = async () => undefined
  await controller.start()
  expect(controller.isActive()).toBe(true)
})

test('samples keep their place between silence and full volume', () => {
  const samples = [1, -1, 0.5, -0.5, 0.25, -0.25, 1.5, -3, 0.00001, -0.00001, Number.NaN]
  const pcm = float32ToPcm16(Float32Array.from(samples))
  expect([...new Int16Array(pcm.buffer)]).toEqual([32767, -32768, 16383, -16384, 8191, -8192, 32767, -32768, 0, 0, 0])
})
