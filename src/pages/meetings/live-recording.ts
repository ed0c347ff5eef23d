import type { CaptionSegment } from '../../shared/captions/captions.ts'
import type { MeetingMemo, MeetingProcessingProgress, MeetingStateInfo } from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { Observable } from '../observable.ts'
import type { Report } from './answers.ts'
import { defaultDraftStorage } from './drafts.ts'
import { mergeRestoredItems, replaceSegmentText, rollbackSegmentText } from './live-lines.ts'
import { loadNotepad, saveNotepad } from './notepad.ts'

interface LiveState {
  stateInfo: MeetingStateInfo | null
  /** Of the recording that this page started or found; a state event may name it later. */
  liveSessionId: string | null
  /** From which the lines count; 0 while it isn't known. */
  recordingStart: number
  /** The same moment on the page's own clock, which nobody sets. */
  clockStart: number
  segments: readonly CaptionSegment[]
  memos: readonly MeetingMemo[]
  memoInput: string
  progress: MeetingProcessingProgress | null
  isStopping: boolean
}

const NOTHING_HEARD = {
  segments: [],
  memos: [],
  memoInput: '',
  progress: null,
} as const

/** The ten reports a second of the input level, apart from the rest so that they draw nothing but the meter. */
export class InputLevel extends Observable<{ level: number }> {
  report(level: number): void {
    this.publish({ level: Math.min(1, level * 10) })
  }
}

/** The window's picture of the running recording, and what the user does to it. */
export class LiveRecording extends Observable<LiveState> {
  readonly inputLevel = new InputLevel({ level: 0 })
  readonly #report: (report: Report) => void
  #isAddingMemo = false
  /** What the user wrote stands, whatever a language model makes of the line meanwhile. */
  readonly #correctedIds = new Set<string>()

  constructor(report: (report: Report) => void) {
    super({
      ...NOTHING_HEARD,
      stateInfo: null,
      liveSessionId: null,
      recordingStart: 0,
      clockStart: 0,
      isStopping: false,
    })
    this.#report = report
  }

  get sessionId(): string | null {
    const { stateInfo, liveSessionId } = this.getState()
    return stateInfo?.sessionId ?? liveSessionId
  }

  get isActive(): boolean {
    return isActiveMeetingState(this.getState().stateInfo)
  }

  connect(): (() => void)[] {
    const { meetingMode } = desktopApi
    return [
      meetingMode.onSegment((segment) => this.publish({ segments: [...this.getState().segments, segment] })),
      meetingMode.onSegmentUpdated(({ id, text }) => {
        if (this.#correctedIds.has(id)) return
        this.publish({ segments: replaceSegmentText(this.getState().segments, id, text) })
      }),
      meetingMode.onProcessingProgress((progress) => this.publish({ progress })),
      meetingMode.onAudioLevel(({ level }) => this.inputLevel.report(level)),
    ]
  }

  takeState(stateInfo: MeetingStateInfo): void {
    this.publish({ stateInfo })
  }

  /** The lines and the notes count from the same moment, which lies behind when the speech model took its time. */
  begin(sessionId: string, recordingStart: number): void {
    const clockStart = performance.now() - (Date.now() - recordingStart)
    this.publish({ ...NOTHING_HEARD, liveSessionId: sessionId, recordingStart, clockStart })
  }

  endProgress(): void {
    this.publish({ progress: null })
  }

  /** Takes over a recording that ran before this page was there. */
  takeOver(stateInfo: MeetingStateInfo): void {
    const elapsed = Number.isFinite(stateInfo.elapsedMs) ? Math.max(0, stateInfo.elapsedMs) : 0
    this.publish({
      stateInfo,
      liveSessionId: stateInfo.sessionId,
      recordingStart: Date.now() - elapsed,
      clockStart: performance.now() - elapsed,
    })
    const { memoInput } = this.getState()
    if (!memoInput && stateInfo.sessionId) {
      this.publish({ memoInput: loadNotepad(defaultDraftStorage(), stateInfo.sessionId) })
    }
  }

  async restoreLines(): Promise<void> {
    const sessionId = this.getState().stateInfo?.sessionId
    const answer = await answerOf(desktopApi.meetingMode.getLiveSession())
    if (!answer.success || !answer.data || answer.data.sessionId !== sessionId) return
    const { segments, memos } = this.getState()
    this.publish({
      recordingStart: answer.data.startedAt,
      segments: mergeRestoredItems(answer.data.segments, segments, ({ timestamp }) => timestamp),
      memos: mergeRestoredItems(answer.data.memos, memos, ({ timestampMs }) => timestampMs),
    })
  }

  async handleStopRecording(): Promise<void> {
    if (this.getState().isStopping) return
    this.publish({ isStopping: true })
    // The field goes away with the recording: what stands in it is a note too.
    await this.handleAddMemo()
    const answer = await answerOf(desktopApi.meetingMode.stopRecording())
    if (!answer.success) this.#report({ key: 'meetings.live.stopFailed', error: answer.error })
    this.publish({ isStopping: false })
  }

  async handleLiveEditSegment(id: string, text: string): Promise<void> {
    const previous = this.getState().segments.find((line) => line.id === id)?.text
    const { sessionId } = this
    if (previous === undefined || previous === text || !sessionId) return
    this.#correctedIds.add(id)
    this.publish({ segments: replaceSegmentText(this.getState().segments, id, text) })
    const answer = await answerOf(desktopApi.meetingMode.editSegment({ sessionId, segmentId: id, text }))
    if (answer.success) return
    this.#correctedIds.delete(id)
    this.publish({ segments: rollbackSegmentText(this.getState().segments, id, text, previous) })
    this.#report({ key: 'meetings.live.editFailed', error: answer.error })
  }

  /** Until it is sent, the note is also the meeting's notepad, where it is found when the recording ends. */
  setMemoInput(memoInput: string): void {
    this.publish({ memoInput })
    if (this.sessionId) saveNotepad(defaultDraftStorage(), this.sessionId, memoInput)
  }

  handleTagClick(label: string): void {
    this.setMemoInput(`${label} ${this.getState().memoInput}`)
  }

  async handleAddMemo(): Promise<void> {
    const content = this.getState().memoInput.trim()
    const { sessionId } = this
    if (!content || !sessionId || this.#isAddingMemo) return
    this.#isAddingMemo = true
    this.publish({ memoInput: '' })
    const answer = await answerOf(desktopApi.meetingMode.addMemo({ content, sessionId }))
    this.#isAddingMemo = false
    const typedSince = this.getState().memoInput
    if (answer.success) {
      this.publish({ memos: [...this.getState().memos, answer.data] })
      this.setMemoInput(typedSince)
      return
    }
    this.setMemoInput(typedSince ? `${content} ${typedSince}` : content)
    this.#report({ key: 'meetings.live.memoFailed', error: answer.error })
  }
}

export function isActiveMeetingState(info: MeetingStateInfo | null): boolean {
  return info?.state === 'recording' || info?.state === 'processing'
}
