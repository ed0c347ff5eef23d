import type { VyraError } from '../../shared/errors.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import type { MeetingRecordingSession } from './meeting-recording-session.ts'
import { RecordingFailures } from './recording-failures.ts'
import { keepMicrophone } from './recording-microphone.ts'
import type { MeetingCaptions } from './recording-sources.ts'

const TRANSCRIPT_CHECKPOINT_MS = 15_000
const LEVEL_INTERVAL_MS = 100

/** What goes on beside one recording from its start to its stop. */
export class RecordingWatch {
  readonly failures = new RecordingFailures()
  #timers: NodeJS.Timeout[] = []
  #releaseMicrophone: (() => void) | undefined

  start(
    session: MeetingRecordingSession,
    captions: MeetingCaptions,
    { onCheckpoint, onMicrophoneLost }: { onCheckpoint(): void; onMicrophoneLost(error: VyraError): void },
  ): void {
    this.failures.watch(captions)
    this.#releaseMicrophone = keepMicrophone((error) => {
      session.noteSilence()
      onMicrophoneLost(error)
    })
    this.#timers = [
      setInterval(() => sendLevel(session), LEVEL_INTERVAL_MS),
      setInterval(onCheckpoint, TRANSCRIPT_CHECKPOINT_MS),
    ]
  }

  stop(): void {
    for (const timer of this.#timers) clearInterval(timer)
    this.#timers = []
    this.#releaseMicrophone?.()
    this.#releaseMicrophone = undefined
    this.failures.release()
  }
}

function sendLevel({ lastRms }: MeetingRecordingSession): void {
  // Without a microphone the last level would stand on the screen as if it still heard.
  const isHeard = getAudioCaptureService().state === 'capturing'
  safeSendToRenderer('meetingMode:audioLevel', { level: isHeard ? lastRms : 0 })
}
