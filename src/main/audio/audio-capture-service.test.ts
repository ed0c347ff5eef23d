import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode } from '../../shared/errors.ts'
import { AudioCaptureService } from './audio-capture-service.ts'
import { recorderCommand } from './recorder-command.ts'
import { pcmToWav } from './wav.ts'

const RECORDER = join(import.meta.dirname, '../../../resources/sox/sox')

let folder: string
let capture: AudioCaptureService
let events: string[]
let heard: Buffer[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'capture-'))
})
afterEach(() => {
  capture.dispose()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

function observe(recorder: string): void {
  capture = new AudioCaptureService(() => recorder)
  events = []
  heard = []
  capture.on('started', () => events.push('started'))
  capture.on('stopped', ({ reason }) => events.push(`stopped ${reason}`))
  capture.on('error', ({ error }) => events.push(`error ${error.code}`))
  capture.on('audio-data', ({ buffer }) => heard.push(buffer))
}

function observeMicrophone(pcm: Buffer): string {
  const file = join(folder, 'microphone.wav')
  writeFileSync(file, pcmToWav(pcm))
  vi.stubEnv('MICROPHONE_WAV', file)
  observe(RECORDER)
  return file
}

/** A recorder that does exactly what a test needs. */
function observeProgram(script: string): void {
  const path = join(folder, 'recorder')
  writeFileSync(path, `#!/bin/sh\n${script}\n`)
  chmodSync(path, 0o755)
  observe(path)
}

test('several users share one recorder, which runs until the last one stops', async () => {
  const pcm = Buffer.from(Int16Array.from({ length: 32_000 }, (_, index) => index).buffer)
  observeMicrophone(pcm)
  const levels: number[] = []
  capture.on('audio-level', ({ level }) => levels.push(level))
  await Promise.all([capture.start(), capture.start()])
  await vi.waitUntil(() => heard.length >= 4)
  await capture.stop()
  expect([capture.state, ...events]).toEqual(['capturing', 'started'])
  await vi.waitUntil(() => levels.some((level) => level > 0))
  await capture.stop()
  expect([capture.state, ...events]).toEqual(['idle', 'started', 'stopped manual'])
  expect(heard.slice(0, 4).map((frame) => frame.length)).toEqual([1920, 1920, 1920, 1920])
  const recorded = Buffer.concat(heard)
  expect(recorded.equals(pcm.subarray(0, recorded.length))).toBe(true)
})

test('a microphone that was plugged in since is told of, and nobody waits for the next search', async () => {
  const device = (deviceId: string) => ({ deviceId, label: deviceId, isDefault: false })
  const searches = [[device('Desk')], [device('Desk')], [device('Desk'), device('Headset')]]
  capture = new AudioCaptureService(undefined, async () => searches.shift() ?? [])
  const told: string[][] = []
  capture.on('devices-changed', (devices) => told.push(devices.map(({ deviceId }) => deviceId)))
  for (const _ of [1, 2, 3]) expect(await capture.getDevices()).toEqual([device('Desk')])
  expect(told).toEqual([['Desk', 'Headset']])
})

test('a start while the last user is stopping keeps the recording going without a gap', async () => {
  observeMicrophone(Buffer.alloc(64_000, 1))
  await capture.start()
  await vi.waitUntil(() => heard.length > 0)
  const stopping = capture.stop()
  await capture.start()
  await stopping
  const before = heard.length
  await vi.waitUntil(() => heard.length > before)
  expect([capture.state, ...events]).toEqual(['capturing', 'started'])
})

test('an unplugged microphone ends the capture for everybody, and the next start gets a new one', async () => {
  const file = observeMicrophone(Buffer.alloc(64_000, 1))
  const lease = await capture.acquire()
  await vi.waitUntil(() => heard.length > 0)
  rmSync(file)
  await vi.waitUntil(() => events.length === 3)
  expect(events).toEqual(['started', `error ${ErrorCode.AudioCaptureFailed}`, 'stopped device-lost'])
  writeFileSync(file, pcmToWav(Buffer.alloc(64_000, 1)))
  await capture.start()
  await lease.release()
  expect(capture.state).toBe('capturing')
})

test('what the recorder delivered last still arrives, in whole samples', async () => {
  observeProgram('head -c 5001 /dev/zero; exec sleep 600')
  await capture.start()
  await vi.waitUntil(() => heard.length === 2)
  await capture.stop()
  expect(heard.map((frame) => frame.length)).toEqual([1920, 1920, 1160])
  observeProgram('head -c 1921 /dev/zero')
  await capture.start()
  await vi.waitUntil(() => capture.state === 'error')
  expect(heard.map((frame) => frame.length)).toEqual([1920])
})

test('a recorder that is missing or can’t run is reported, and holds nothing', async () => {
  observe(join(folder, 'nothing'))
  await expect(capture.acquire()).rejects.toThrow('SoX 실행 파일을 찾을 수 없습니다')
  expect(events).toEqual([`error ${ErrorCode.AudioCaptureStartFailed}`])
  writeFileSync(join(folder, 'text'), 'no program')
  observe(join(folder, 'text'))
  await expect(capture.acquire()).rejects.toThrow(/Audio capture not running|Failed to start/)
  expect(capture.state).toBe('error')
  await capture.stop()
  expect(events.at(-1)).not.toContain('manual')
})

test('a machine without SoX records with a script of the program', () => {
  vi.stubEnv('PATH', folder)
  writeFileSync(join(folder, 'sox'), '')
  expect(recorderCommand('sox', 'default').program).toBe('sox')
  rmSync(join(folder, 'sox'))
  const { program, args } = recorderCommand('sox', 'default')
  expect([program, existsSync(args[0] ?? '')]).toEqual([process.execPath, true])
})

test('a disposal during a stop leaves nothing behind', async () => {
  observeProgram('cat /dev/zero | head -c 3840; exec sleep 600')
  await capture.start()
  await vi.waitUntil(() => heard.length === 2)
  const stopping = capture.stop()
  capture.dispose()
  await stopping
  await delay(10)
  expect([capture.state, ...events]).toEqual(['idle', 'started'])
})
