import { ErrorCode, type VyraError, wrapError } from '../../shared/errors.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { type AudioCaptureService, type CaptureLease, getAudioCaptureService } from './audio-capture-service.ts'

export interface SharedMicrophone {
  /** Answers how to stop listening. */
  onChunk(listener: (chunk: Uint8Array) => void): () => void
  start(): Promise<void>
  stop(): Promise<void>
}

/** A device that delivers nothing for this long may still do so later. */
const FIRST_SOUND_MS = 1500

/** One hold on the capture that dictations, meetings and tests use as well. */
export function shareMicrophone(): SharedMicrophone {
  const capture = getAudioCaptureService()
  let lease: Promise<CaptureLease> | undefined
  return {
    onChunk(listener) {
      const onData = ({ buffer }: { buffer: Uint8Array }) => listener(buffer)
      capture.on('audio-data', onData)
      return () => capture.off('audio-data', onData)
    },
    async start() {
      lease = capture.acquire()
      await lease
      await withTimeLimit(firstSound(capture), FIRST_SOUND_MS, () => undefined)
    },
    async stop() {
      // A start that failed has told its caller and left nothing to give back.
      const held = await lease?.catch(() => undefined)
      await held?.release()
    },
  }
}

/** A recorder without a device starts all the same, and ends right after. */
function firstSound(capture: AudioCaptureService): Promise<void> {
  return new Promise((resolve, reject) => {
    const leave = () => {
      capture.off('audio-data', onData)
      capture.off('error', onError)
    }
    const onData = () => {
      leave()
      resolve()
    }
    const onError = ({ error }: { error: VyraError }) => {
      leave()
      reject(wrapError(error.message, ErrorCode.AudioCaptureStartFailed, 'Failed to start audio capture'))
    }
    capture.on('audio-data', onData)
    capture.on('error', onError)
  })
}
