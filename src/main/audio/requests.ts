import { TIMING } from '../../shared/constants.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { AudioTestAnswer } from '../../shared/speech/types.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { handle } from '../ipc/handle.ts'
import { configGet, configSet } from '../settings/config-service.ts'
import { type AudioDataEvent, type CaptureLease, getAudioCaptureService } from './audio-capture-service.ts'
import { calculateRMS, displayLevel } from './audio-level.ts'

const DEFAULT_TEST_MS = 5_000
const SILENT_ANSWER: AudioTestAnswer = { averageLevel: 0, peakLevel: 0, hasAudio: false }

/** The microphone test holds the shared capture only through its lease, so it can't end a dictation. */
interface MicrophoneTest {
  lease: CaptureLease
  onAudio(event: AudioDataEvent): void
  onLost(): void
  levels: NodeJS.Timeout
  end: NodeJS.Timeout
}

let running: MicrophoneTest | null = null
/** Rises with every end of a test; a start that was overtaken while it waited sees it. */
let generation = 0

export function registerAudioHandlers(): void {
  const failure = (message: string) => ({ code: ErrorCode.AudioDeviceNotFound, message })

  const capture = getAudioCaptureService()
  capture.on('devices-changed', (devices) => safeSendToRenderer('audio:deviceChanged', devices))
  handle('audio:getDevices', () => capture.getDevices(), failure('Failed to enumerate audio devices'))
  handle('audio:getSelectedDevice', () => configGet('selectedDeviceId'))
  handle(
    'audio:setSelectedDevice',
    ({ deviceId }) => {
      configSet('selectedDeviceId', deviceId)
      capture.prepare()
    },
    failure('Failed to set device'),
  )
  handle('audio:testDevice', startTest, failure('Audio test failed'))
  handle('audio:stopTest', async () => {
    await endTest()
    safeSendToRenderer('audio:testLevel', { level: 0, done: true })
  })
}

export const disposeAudioHandlers = endTest

async function startTest(request?: { deviceId?: string; durationMs?: number }): Promise<AudioTestAnswer> {
  const ended = endTest()
  const mine = generation
  await ended
  const { deviceId, durationMs } = request ?? {}
  const device = typeof deviceId === 'string' ? deviceId.trim() || undefined : undefined
  const duration = Number.isFinite(durationMs) && Number(durationMs) > 0 ? Number(durationMs) : DEFAULT_TEST_MS
  const capture = getAudioCaptureService()
  const lease = await capture.acquire(device)
  if (mine !== generation) {
    await lease.release().catch(() => {})
    return SILENT_ANSWER
  }
  let lastRms = 0
  const onAudio = ({ buffer }: AudioDataEvent) => {
    lastRms = calculateRMS(buffer)
  }
  const onLost = async () => {
    await endTest()
    safeSendToRenderer('audio:testLevel', { level: 0, done: true, hasFailed: true })
  }
  capture.on('audio-data', onAudio)
  capture.on('stopped', onLost)
  running = {
    lease,
    onAudio,
    onLost,
    levels: setInterval(
      () => safeSendToRenderer('audio:testLevel', { level: displayLevel(lastRms), done: false }),
      TIMING.AUDIO_LEVEL_INTERVAL,
    ),
    end: setTimeout(async () => {
      await endTest()
      safeSendToRenderer('audio:testLevel', { level: 0, done: true })
    }, duration),
  }
  return { averageLevel: 0, peakLevel: 0, hasAudio: true }
}

async function endTest(): Promise<void> {
  generation++
  const test = running
  running = null
  if (!test) return
  getAudioCaptureService().off('audio-data', test.onAudio).off('stopped', test.onLost)
  clearInterval(test.levels)
  clearTimeout(test.end)
  await test.lease.release().catch(() => {})
}
