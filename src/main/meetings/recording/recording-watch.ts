import type { VyraError } from '../../../shared/errors.ts'
import { getAudioCaptureService } from '../../audio/audio-capture-service.ts'
import { keepMicrophone } from '../../audio/kept-microphone.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import type { MeetingRecordingSession } from './meeting-recording-session.ts'
import { RecordingProblems } from './recording-problems.ts'
import type { MeetingCaptions } from './recording-sources.ts'

const TRANSCRIPT_CHECKPOINT_MS = 15_000
const LEVEL_INTERVAL_MS = 100

interface WatchEvents {
  onCheckpoint(): void
  onProblems(): void
  /** Whoever is busy elsewhere must hear of it too. */
  onSoundLost(error: VyraError): void
}

/** What goes on beside one recording from its start to its stop. */
export class RecordingWatch {
  readonly problems: RecordingProblems
  readonly #events: WatchEvents
  #timers: NodeJS.Timeout[] = []
  #releaseMicrophone: (() => void) | undefined

  constructor(events: WatchEvents) {
    this.#events = events
    this.problems = new RecordingProblems(events.onProblems)
  }

  start(session: MeetingRecordingSession, captions: MeetingCaptions): void {
    this.problems.watch(captions)
    this.#releaseMicrophone = keepMicrophone({
      onLost: (error) => {
        session.noteSilence()
        this.loseSound('microphone', error)
      },
      onBack: () => this.problems.end('microphone'),
    })
    this.#timers = [
      setInterval(() => sendLevel(session), LEVEL_INTERVAL_MS),
      setInterval(this.#events.onCheckpoint, TRANSCRIPT_CHECKPOINT_MS),
    ]
  }

  loseSound(cause: 'disk' | 'microphone', error: VyraError): void {
    this.problems.begin(cause, error)
    this.#events.onSoundLost(error)
  }

  /** The recogniser is still watched: it has the last words to finish. */
  stop(): void {
    for (const timer of this.#timers) clearInterval(timer)
    this.#timers = []
    this.#releaseMicrophone?.()
    this.#releaseMicrophone = undefined
  }

  release(): void {
    this.stop()
    this.problems.release()
  }
}

function sendLevel({ lastRms }: MeetingRecordingSession): void {
  // Without a microphone the last level would stand on the screen as if it still heard.
  const isHeard = getAudioCaptureService().state === 'capturing'
  safeSendToRenderer('meetingMode:audioLevel', { level: isHeard ? lastRms : 0 })
}
