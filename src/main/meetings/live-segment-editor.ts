import type { CaptionSegment, CaptionSegmentUpdate } from '../../shared/captions/captions.ts'
import { causeOf } from '../../shared/errors.ts'
import type { MeetingSessionDetail, MeetingStateInfo } from '../../shared/meetings/meetings.ts'
import type { CategoryLogger } from '../system/logger.ts'

type Subscribe<Event> = (listener: (event: Event) => void) => () => void

export interface LiveMeetingPort {
  getStateInfo(): MeetingStateInfo
  onSegment: Subscribe<CaptionSegment>
  onSegmentUpdated: Subscribe<CaptionSegmentUpdate>
  /** Told in the same turn in which the recording was saved. */
  onSaved: Subscribe<MeetingSessionDetail>
  saveEditedTranscript(meetingId: string, text: string): void
}

export type LiveSegmentEditResult = 'ok' | 'not-live' | 'unknown-segment' | 'empty'

interface Line {
  id: string
  text: string
}

export function normalizeSegmentText(text: string): string {
  return text.replace(/\s*\r?\n\s*/g, ' ').trim()
}

/** Answers nothing when no edit finds its line in the saved transcript. */
export function applyLiveSegmentEdits(
  rawTranscript: string,
  segments: readonly Line[],
  edits: ReadonlyMap<string, string>,
): string | undefined {
  if (edits.size === 0 || segments.length === 0) return undefined
  const lines = rawTranscript.split('\n')
  const spans = segments.map(({ text }) => text.split('\n').length)
  if (spans.reduce((sum, span) => sum + span, 0) !== lines.length) return undefined
  let next = 0
  const blocks = segments.map(({ id, text }, index) => {
    const block = lines.slice(next, next + (spans[index] ?? 1)).join('\n')
    next += spans[index] ?? 1
    const edit = edits.get(id)
    if (edit === undefined || edit === text || !block.endsWith(text)) return block
    return block.slice(0, block.length - text.length) + edit
  })
  const edited = blocks.join('\n')
  return edited === rawTranscript ? undefined : edited
}

/** Keeps what the user corrects while a meeting is recorded, and puts it into the transcript once that is saved. */
export class LiveSegmentEditor {
  readonly #meeting: LiveMeetingPort
  readonly #log: CategoryLogger
  readonly #release: (() => void)[]
  #meetingId: string | null = null
  #lines: Line[] = []
  #edits = new Map<string, string>()

  constructor(meeting: LiveMeetingPort, log: CategoryLogger) {
    this.#meeting = meeting
    this.#log = log
    this.#release = [
      meeting.onSegment(({ id, text }) => {
        const { sessionId } = meeting.getStateInfo()
        if (!sessionId) return
        this.#follow(sessionId)
        this.#lines.push({ id, text })
      }),
      meeting.onSegmentUpdated(({ id, text }) => {
        const line = this.#lines.find((recorded) => recorded.id === id)
        if (line) line.text = text
      }),
      meeting.onSaved((detail) => this.#onSaved(detail)),
    ]
  }

  edit(meetingId: string, segmentId: string, text: string): LiveSegmentEditResult {
    const { state, sessionId } = this.#meeting.getStateInfo()
    if (state === 'idle' || sessionId !== meetingId) return 'not-live'
    this.#follow(meetingId)
    if (!this.#lines.some(({ id }) => id === segmentId)) return 'unknown-segment'
    const normalized = normalizeSegmentText(text)
    if (!normalized) return 'empty'
    this.#edits.set(segmentId, normalized)
    return 'ok'
  }

  /** The corrected text, for a recording view that is opened again: the recording itself keeps what was heard. */
  editedText(meetingId: string, segmentId: string): string | undefined {
    return meetingId === this.#meetingId ? this.#edits.get(segmentId) : undefined
  }

  dispose(): void {
    for (const release of this.#release) release()
    this.#follow(null)
  }

  #follow(meetingId: string | null): void {
    if (meetingId === this.#meetingId) return
    this.#meetingId = meetingId
    this.#lines = []
    this.#edits = new Map()
  }

  #onSaved({ id, rawTranscript }: MeetingSessionDetail): void {
    try {
      if (id !== this.#meetingId || this.#edits.size === 0) return
      const edited = applyLiveSegmentEdits(rawTranscript ?? '', this.#lines, this.#edits)
      if (edited === undefined) {
        this.#log.warn(`실시간 세그먼트 수정 ${this.#edits.size}건을 전사에 맞추지 못했습니다: sessionId=${id}`)
        return
      }
      this.#meeting.saveEditedTranscript(id, edited)
      this.#log.info(`실시간 세그먼트 수정 ${this.#edits.size}건 반영: sessionId=${id}`)
    } catch (thrown) {
      this.#log.warn(`실시간 세그먼트 수정 반영 실패: ${causeOf(thrown)}`)
    } finally {
      this.#follow(null)
    }
  }
}
