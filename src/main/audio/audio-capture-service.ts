import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { AUDIO_FORMAT, TIMING } from '../../shared/constants.ts'
import { ErrorCode, errorFrom, VyraError } from '../../shared/errors.ts'
import type { AudioDeviceInfo, AudioTestAnswer } from '../../shared/speech/types.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { getSoxPath } from '../system/paths.ts'
import { isFinal, listAudioDevices } from './audio-devices.ts'
import { calculateRMS, displayLevel } from './audio-level.ts'
import { isMicrophoneRefused } from './microphone-access.ts'
import { recorderCommand } from './recorder-command.ts'
import { type Recorder, RecorderStarter } from './recorder-process.ts'
import { secureWipeAudioChunks, secureZeroBuffer } from './secure-memory.ts'

/** 60 ms of audio. */
const FRAME_SIZE_BYTES = (AUDIO_FORMAT.SAMPLE_RATE * AUDIO_FORMAT.BYTES_PER_SAMPLE * 60) / 1000
/** The recorder still holds this much when a stop is asked for. */
const TAIL_WAIT_MS = 80

type CaptureState = 'idle' | 'starting' | 'capturing' | 'stopping' | 'error'
export type CaptureStopReason = 'manual' | 'device-lost' | 'error'

export interface AudioDataEvent {
  /** Whole 16-bit samples at 16 kHz, owned by the listener. */
  buffer: Buffer
  timestamp: number
}

interface CaptureEvents {
  'audio-data': [AudioDataEvent]
  'audio-level': [{ level: number; timestamp: number }]
  started: [{ deviceId: string }]
  stopped: [{ reason: CaptureStopReason }]
  'devices-changed': [AudioDeviceInfo[]]
  error: [{ error: VyraError }]
}

/** One user's hold on the shared capture; releasing it again, or after that capture ended, does nothing. */
export interface CaptureLease {
  release(): Promise<void>
}

const log = getLogger('AudioCaptureService')

/**
 * Records the microphone once for all its users. Each `start` takes a reference and each `stop`
 * gives one back; the recorder runs while there are any.
 */
export class AudioCaptureService extends EventEmitter<CaptureEvents> {
  #state: CaptureState = 'idle'
  #device: AudioDeviceInfo | null = null
  #references = 0
  #devices: AudioDeviceInfo[] | null = null
  #search: Promise<AudioDeviceInfo[]> | null = null
  #recorder: Recorder | null = null
  #recorderExited = false
  #levelTimer: NodeJS.Timeout | undefined
  #generation = 0
  #pendingStop = 0
  #lastStop = 0
  #endTailWait: (() => void) | null = null
  #residual = Buffer.alloc(0)
  #framesSinceLevel: Buffer[] = []
  readonly #recorderPath: () => string
  readonly #findDevices: () => Promise<AudioDeviceInfo[]>
  readonly #recorders = new RecorderStarter()

  constructor(
    recorderPath: () => string = getSoxPath,
    findDevices: () => Promise<AudioDeviceInfo[]> = listAudioDevices,
  ) {
    super()
    this.#recorderPath = recorderPath
    this.#findDevices = findDevices
    this.on('error', ignore)
  }

  get state(): CaptureState {
    return this.#state
  }

  get currentDevice(): AudioDeviceInfo | null {
    return this.#device
  }

  async acquire(deviceId?: string): Promise<CaptureLease> {
    const started = this.start(deviceId)
    const generation = this.#generation
    await started
    // A recorder that can't be started reports it only after the call that started it.
    await nextTurn()
    if (this.#state !== 'capturing' || generation !== this.#generation) {
      throw new VyraError(ErrorCode.AudioCaptureStartFailed, `Audio capture not running (state: ${this.#state})`)
    }
    let released = false
    return {
      release: async () => {
        if (released) return
        released = true
        if (generation === this.#generation) await this.stop()
      },
    }
  }

  /** Never yields between its state test and the running recorder, so that two starts share one. */
  async start(deviceId?: string): Promise<void> {
    if (this.#state === 'capturing') {
      this.#references++
      log.debug(`Reference count increased to ${this.#references}`)
      return
    }
    if (this.#state === 'stopping' && this.#pendingStop !== 0) {
      this.#pendingStop = 0
      this.#endTailWait?.()
      if (this.#recorderIsAlive()) {
        this.#state = 'capturing'
        this.#references = 1
        this.#startLevels()
        log.debug('Pending stop cancelled by a new consumer — capture continues')
        return
      }
      this.#emitResidual()
      this.#release()
      this.#state = 'idle'
    }
    if (this.#state !== 'idle' && this.#state !== 'error') {
      log.warn(`Cannot start capture in state: ${this.#state}`)
      return
    }
    this.#state = 'starting'
    try {
      this.#startRecorder(deviceId ?? configGet('selectedDeviceId') ?? undefined)
    } catch (thrown) {
      this.#release()
      this.#state = 'error'
      const error = errorFrom(thrown, ErrorCode.AudioCaptureStartFailed, 'Failed to start audio capture')
      this.emit('error', { error })
      throw error
    }
  }

  /** Makes the next start a short one. */
  prepare(): void {
    this.#recorders.prepare(...this.#recorderAndDevice())
  }

  #recorderAndDevice(): [path: string, device: string] {
    return [this.#recorderPath(), configGet('selectedDeviceId') || 'default']
  }

  async stop(): Promise<void> {
    if (this.#state !== 'capturing') return
    this.#references--
    if (this.#references > 0) {
      log.debug(`Reference count decreased to ${this.#references}`)
      return
    }
    this.#state = 'stopping'
    clearInterval(this.#levelTimer)
    const stop = ++this.#lastStop
    this.#pendingStop = stop
    await this.#waitForTail()
    // A new user may have taken the recorder over while its tail came in.
    if (this.#pendingStop !== stop || this.#state !== 'stopping') return
    this.#pendingStop = 0
    this.#emitResidual()
    this.#release()
    this.#state = 'idle'
    this.emit('stopped', { reason: 'manual' })
    log.info('Audio capture stopped')
    this.#recorders.prepareSoon(...this.#recorderAndDevice())
  }

  /** Answers what is known, as finding them takes long, and looks again: microphones come and go. */
  getDevices(): Promise<AudioDeviceInfo[]> {
    this.#search ??= this.#findDevices().then((devices) => {
      this.#search = null
      const before = this.#devices
      if (isFinal(devices)) this.#devices = devices
      if (before && this.#devices && !isDeepStrictEqual(before, this.#devices)) {
        this.emit('devices-changed', this.#devices)
      }
      return devices
    })
    return this.#devices ? Promise.resolve(this.#devices) : this.#search
  }

  getCurrentDevice(): AudioDeviceInfo | null {
    return this.#device
  }

  dispose(): void {
    this.#pendingStop = 0
    this.#endTailWait?.()
    this.#release()
    this.#recorders.end()
    this.#state = 'idle'
    this.#references = 0
    this.removeAllListeners()
    this.on('error', ignore)
    log.info('AudioCaptureService disposed')
  }

  /** Records on its own for a moment, beside the shared capture and its users. */
  testCapture(durationMs: number): Promise<AudioTestAnswer> {
    return new Promise((resolve, reject) => {
      const device = configGet('selectedDeviceId') || 'default'
      const { program, args, env } = recorderCommand(this.#recorderPath(), device)
      const child = spawn(program, args, {
        stdio: ['ignore', 'pipe', 'ignore'],
        env,
        windowsHide: true,
      })
      const chunks: Buffer[] = []
      let peak = 0
      child.stdout.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        peak = Math.max(peak, calculateRMS(chunk))
      })
      const end = setTimeout(() => child.kill(), durationMs)
      child.on('error', (error) => {
        clearTimeout(end)
        reject(new VyraError(ErrorCode.AudioCaptureStartFailed, `SoX 실행 실패: ${error.message}`))
      })
      child.on('close', () => {
        clearTimeout(end)
        const average = calculateRMS(Buffer.concat(chunks))
        resolve({
          averageLevel: displayLevel(average),
          peakLevel: displayLevel(peak),
          hasAudio: average > 0.001,
        })
      })
    })
  }

  #startRecorder(deviceId: string | undefined): void {
    const format = `${AUDIO_FORMAT.SAMPLE_RATE}Hz ${AUDIO_FORMAT.CHANNELS}ch ${AUDIO_FORMAT.BIT_DEPTH}bit`
    log.info(`Starting audio capture (device: ${deviceId || 'default'}, format: ${format})`)
    if (isMicrophoneRefused()) {
      throw new VyraError(ErrorCode.AudioNoPermission, 'The system refuses the microphone').because('error.micAccess')
    }
    const path = this.#recorderPath()
    if (path !== 'sox' && !existsSync(path)) throw new Error(`SoX 실행 파일을 찾을 수 없습니다: ${path}`)
    const { child, command } = this.#recorders.start(path, deviceId || 'default')
    log.info(`Recorder: ${command}`)
    this.#recorder = child
    this.#recorderExited = false
    this.#generation++
    this.#residual = Buffer.alloc(0)
    this.#framesSinceLevel = []
    if (!child.stdout) throw new Error('SoX stdout stream is null')

    child.stdout.on('data', (chunk: Buffer) => this.#cutFrames(chunk))
    child.stderr.on('data', (chunk: Buffer) => {
      const text = chunk.toString().trim()
      if (text) log.warn(`SoX stderr: ${text}`)
    })
    child.stdin.on('error', ignore)
    child.on('exit', () => {
      if (this.#recorder === child) this.#recorderExited = true
    })
    child.on('close', (code) => {
      if (this.#recorder === child) this.#onRecorderClosed(code)
    })
    child.on('error', (error) => {
      if (this.#recorder === child) this.#onSpawnError(error)
    })

    this.#device = {
      deviceId: deviceId || 'default',
      label: 'Default Microphone',
      isDefault: !deviceId || deviceId === 'default',
    }
    this.#state = 'capturing'
    this.#references = 1
    this.#startLevels()
    this.emit('started', { deviceId: this.#device.deviceId })
    log.info('Audio capture started')
  }

  #cutFrames(chunk: Buffer): void {
    const pcm = this.#residual.length === 0 ? chunk : Buffer.concat([this.#residual, chunk])
    let offset = 0
    for (; pcm.length - offset >= FRAME_SIZE_BYTES; offset += FRAME_SIZE_BYTES) {
      const frame = pcm.subarray(offset, offset + FRAME_SIZE_BYTES)
      this.emit('audio-data', { buffer: Buffer.from(frame), timestamp: Date.now() })
      this.#framesSinceLevel.push(frame)
    }
    this.#residual = Buffer.from(pcm.subarray(offset))
  }

  #emitResidual(): void {
    const whole = this.#residual.length - (this.#residual.length % AUDIO_FORMAT.BYTES_PER_SAMPLE)
    if (whole > 0) {
      this.emit('audio-data', { buffer: Buffer.from(this.#residual.subarray(0, whole)), timestamp: Date.now() })
    }
    this.#residual = Buffer.alloc(0)
  }

  #startLevels(): void {
    clearInterval(this.#levelTimer)
    this.#levelTimer = setInterval(() => {
      const frames = this.#framesSinceLevel
      this.#framesSinceLevel = []
      const level = displayLevel(calculateRMS(Buffer.concat(frames)))
      this.emit('audio-level', { level, timestamp: Date.now() })
    }, TIMING.AUDIO_LEVEL_INTERVAL)
    this.#levelTimer.unref()
  }

  #waitForTail(): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(timer)
        this.#endTailWait = null
        resolve()
      }
      const timer = setTimeout(end, TAIL_WAIT_MS)
      this.#endTailWait = end
    })
  }

  #recorderIsAlive(): boolean {
    const child = this.#recorder
    return child !== null && !this.#recorderExited && child.exitCode === null && !child.killed
  }

  #onRecorderClosed(code: number | null): void {
    this.#recorderExited = true
    if (this.#state === 'stopping') this.#endTailWait?.()
    if (this.#state !== 'capturing') return
    log.warn(`SoX process exited unexpectedly (code: ${code})`)
    // What the device delivered before it went away belongs to the recording.
    this.#emitResidual()
    this.#fail(new VyraError(ErrorCode.AudioCaptureFailed, `SoX process exited with code ${code}`), 'device-lost')
  }

  #onSpawnError(error: Error): void {
    this.#recorderExited = true
    log.error(`SoX process spawn error: ${error.message}`)
    this.#fail(new VyraError(ErrorCode.AudioCaptureStartFailed, `SoX 프로세스 시작 실패: ${error.message}.`), 'error')
  }

  #fail(error: VyraError, reason: CaptureStopReason): void {
    if (this.#state === 'idle' || this.#state === 'stopping') return
    this.#release()
    this.#state = 'error'
    this.#references = 0
    this.emit('error', { error })
    this.emit('stopped', { reason })
  }

  /** Lets go of the recorder and overwrites what is left of its audio. */
  #release(): void {
    clearInterval(this.#levelTimer)
    this.#recorderExited = false
    const child = this.#recorder
    this.#recorder = null
    this.#device = null
    if (child) {
      child.removeAllListeners()
      child.on('error', ignore)
      for (const stream of [child.stdout, child.stderr]) {
        stream?.removeAllListeners('data')
        stream?.on('error', ignore)
        stream?.destroy()
      }
      child.kill()
    }
    secureZeroBuffer(this.#residual)
    secureWipeAudioChunks(this.#framesSinceLevel)
    this.#residual = Buffer.alloc(0)
  }
}

let service: AudioCaptureService | undefined

export function getAudioCaptureService(): AudioCaptureService {
  service ??= new AudioCaptureService()
  return service
}

function ignore(): void {}
