import { ErrorCode, type VyraError, wrapError } from '../../shared/errors.ts'
import { getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { type MeetingCaptions, onCaptions } from './recording-sources.ts'

const NOTICE_INTERVAL_MS = 30_000

/** What goes wrong while a recording goes on: counted, and told to the page now and then. */
export class RecordingFailures {
  #failedCaptions = 0
  #lastNotice = 0
  #release: (() => void) | undefined

  /** Whether words may be missing. */
  get hadCaptionFailures(): boolean {
    return this.#failedCaptions > 0
  }

  watch(captions: MeetingCaptions): void {
    const microphone = getAudioCaptureService()
    const onMicrophoneLost = ({ error }: { error: VyraError }) => this.tell(error)
    microphone.on('error', onMicrophoneLost)
    const releaseCaptions = onCaptions(captions, 'failure', (failure) => {
      this.#failedCaptions++
      this.tell(failure)
    })
    this.#release = () => {
      releaseCaptions()
      microphone.off('error', onMicrophoneLost)
    }
  }

  tell(failure: unknown): void {
    const now = Date.now()
    if (now - this.#lastNotice < NOTICE_INTERVAL_MS) return
    this.#lastNotice = now
    safeSendToRenderer('meetingMode:error', wrapError(failure, ErrorCode.MeetingProcessingFailed).toJSON())
  }

  release(): void {
    this.#release?.()
    this.#release = undefined
  }
}
