import { ErrorCode, type VyraError, wrapError } from '../../../shared/errors.ts'
import type { RecordingProblem } from '../../../shared/meetings/meetings.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { type MeetingCaptions, onCaptions } from './recording-sources.ts'

const NOTICE_INTERVAL_MS = 30_000

/** What a recording is short of while it goes on. */
export class RecordingProblems {
  readonly #onChanged: () => void
  #current: RecordingProblem[] = []
  #hasFailed = false
  #lastNotice = 0
  #release: (() => void) | undefined

  constructor(onChanged: () => void) {
    this.#onChanged = onChanged
  }

  get current(): readonly RecordingProblem[] {
    return this.#current
  }

  /** Whether words may be missing. */
  get hadCaptionFailures(): boolean {
    return this.#hasFailed
  }

  watch(captions: MeetingCaptions): void {
    const releases = [
      onCaptions(captions, 'failure', (failure) => {
        this.#hasFailed = true
        this.begin('recogniser', failure)
        this.#notify(failure)
      }),
      onCaptions(captions, 'delta', () => this.end('recogniser')),
      onCaptions(captions, 'segment', () => this.end('recogniser')),
    ]
    this.#release = () => {
      for (const release of releases) release()
    }
  }

  begin(kind: RecordingProblem['kind'], failure: unknown): void {
    if (this.#current.some((problem) => problem.kind === kind)) return
    this.#current = [...this.#current, { kind, error: wrapError(failure, ErrorCode.MeetingProcessingFailed).toJSON() }]
    this.#onChanged()
  }

  end(kind: RecordingProblem['kind']): void {
    if (!this.#current.some((problem) => problem.kind === kind)) return
    this.#current = this.#current.filter((problem) => problem.kind !== kind)
    this.#onChanged()
  }

  release(): void {
    this.#release?.()
    this.#release = undefined
  }

  #notify(failure: VyraError): void {
    const now = Date.now()
    if (now - this.#lastNotice < NOTICE_INTERVAL_MS) return
    this.#lastNotice = now
    safeSendToRenderer('meetingMode:error', failure.toJSON())
  }
}
