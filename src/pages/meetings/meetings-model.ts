import { ErrorCode, type Failure, type SerializedError } from '../../shared/errors.ts'
import type { DataChangedEvent } from '../../shared/ipc/data-changed.ts'
import type {
  FileTranscriptionProgress,
  MeetingSessionDetail,
  MeetingStateInfo,
} from '../../shared/meetings/meetings.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { Observable } from '../observable.ts'
import type { Report } from './answers.ts'
import { defaultDraftStorage, hasMeetingDrafts } from './drafts.ts'
import type { MeetingFailure } from './error-info.ts'
import { isActiveMeetingState, LiveRecording } from './live-recording.ts'

interface MeetingsState {
  view: 'list' | 'recording' | 'detail'
  detail: MeetingSessionDetail | null
  isStarting: boolean
  isImporting: boolean
  importProgress: FileTranscriptionProgress | null
  /** Opens the error dialog. */
  failure: MeetingFailure | null
}

/** What the meetings page shows, led by the user and by what the main process tells. */
export class MeetingsModel extends Observable<MeetingsState> {
  readonly live: LiveRecording
  readonly #report: (report: Report) => void
  #isOpening = false
  /** Ends once the page knows whether a recording runs. */
  #isInformed: Promise<unknown> = Promise.resolve()
  #isGone = false

  constructor(report: (report: Report) => void) {
    super({
      view: 'list',
      detail: null,
      isStarting: false,
      isImporting: false,
      importProgress: null,
      failure: null,
    })
    this.#report = report
    this.live = new LiveRecording(report)
  }

  connect(): () => void {
    const { meetingMode, fileTranscription, app } = desktopApi
    const subscriptions = [
      ...this.live.connect(),
      meetingMode.onStateChanged((info) => this.#takeState(info)),
      meetingMode.onSessionCompleted((detail) => this.#complete(detail)),
      meetingMode.onError((notice) => void this.#fail(notice)),
      // Asked for on an earlier visit of this page, a document is done on this one.
      meetingMode.onDocGeneratingProgress(({ sessionId, percent }) => {
        if (percent === 100 && sessionId === this.#openId()) void this.#refreshDetail()
      }),
      fileTranscription.onProgress((importProgress) => {
        if (this.getState().isImporting) this.publish({ importProgress })
      }),
      app.onDataChanged((event) => {
        if (changesMeetings(event)) void this.#refreshDetail()
      }),
    ]
    this.#isInformed = this.#restore()
    return () => {
      this.#isGone = true
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }

  async handleStartRecording({ force = false } = {}): Promise<void> {
    this.publish({ isStarting: true, failure: null })
    const answer = await answerOf(desktopApi.meetingMode.startRecording({ force }))
    if (answer.success) {
      this.live.begin(answer.data.sessionId, answer.data.startedAt)
      this.publish({ view: 'recording', detail: null })
    } else if (answer.error.code !== ErrorCode.MeetingNotRecording) {
      // Otherwise it was stopped while the speech model loaded, and is saved.
      this.publish({ failure: { context: 'meetingStart', error: answer.error } })
    }
    this.publish({ isStarting: false })
  }

  /** For those who ask from another page: a running recording is shown, not disturbed. */
  async startUnlessActive(): Promise<void> {
    const answer = await answerOf(desktopApi.meetingMode.getState())
    if (!answer.success || !isActiveMeetingState(answer.data)) await this.handleStartRecording()
  }

  /** The main process asks for the file; once it has one, its state tells of the import. */
  async handleImportRecording(): Promise<void> {
    const answer = await answerOf(desktopApi.meetingMode.importRecording({}))
    if (answer.success) this.#showImported(answer.data)
    else if (!isCancelledByUser(answer.error)) this.#report({ key: 'meetings.importFailed', error: answer.error })
  }

  handleCancelImport(): void {
    void answerOf(desktopApi.fileTranscription.cancel())
  }

  /** It may have taken an hour: who reads another meeting by now, or is on another page, is told instead. */
  #showImported(detail: MeetingSessionDetail): void {
    if (!this.#isGone && this.getState().view === 'list') {
      this.publish({ detail, view: 'detail' })
      return
    }
    const { id: meetingId, title } = detail
    this.#report({ key: 'meetings.imported', values: { title: title ?? '' }, severity: 'success', meetingId })
  }

  async handleViewDetail(sessionId: string): Promise<void> {
    if (this.#isOpening) return
    this.#isOpening = true
    await this.#isInformed
    const isLive = this.live.isActive && sessionId === this.live.sessionId
    const answer = isLive ? null : await answerOf(desktopApi.meetingMode.getSession({ sessionId }))
    this.#isOpening = false
    if (this.#isGone) return
    if (!answer) {
      this.publish({ view: 'recording' })
      return
    }
    if (answer.success) this.publish({ detail: answer.data, view: 'detail' })
    else this.#report({ key: 'meeting.viewDetailError' })
  }

  leaveDetail(): void {
    this.publish({ detail: null, view: this.live.isActive ? 'recording' : 'list' })
  }

  closeFailure(): void {
    this.publish({ failure: null })
  }

  async #restore(): Promise<void> {
    const answer = await answerOf(desktopApi.meetingMode.getState())
    if (this.#isGone || !answer.success) return
    if (answer.data.isImporting) void this.#restoreImport()
    if (!isActiveMeetingState(answer.data)) return
    this.live.takeOver(answer.data)
    if (this.getState().view !== 'detail') this.publish({ view: 'recording' })
    void this.live.restoreLines()
  }

  async #restoreImport(): Promise<void> {
    this.publish({ isImporting: true })
    const answer = await answerOf(desktopApi.fileTranscription.getState())
    const { isImporting, importProgress } = this.getState()
    if (answer.success && isImporting && !importProgress) this.publish({ importProgress: answer.data.progress })
  }

  #takeState(info: MeetingStateInfo): void {
    const { isImporting } = info
    this.live.takeState(info)
    this.publish({ isImporting, ...(!isImporting && { importProgress: null }) })
    if (info.state === 'idle') this.#leaveRecording()
  }

  #leaveRecording(): void {
    if (this.getState().view !== 'recording') return
    this.live.endProgress()
    this.publish({ view: 'list' })
  }

  #complete(detail: MeetingSessionDetail): void {
    this.live.endProgress()
    if (this.getState().view === 'recording') this.publish({ detail, view: 'detail' })
  }

  /** Failed recognition ends nothing; only after the recording has ended is a failure one of saving it. */
  async #fail(error: SerializedError): Promise<void> {
    const answer = await answerOf(desktopApi.meetingMode.getState())
    if (this.#isGone) return
    if (answer.success && isActiveMeetingState(answer.data)) {
      if (this.getState().view !== 'recording') this.#report({ key: 'meetings.problem.recogniser' })
      return
    }
    this.live.endProgress()
    this.#leaveRecording()
    this.publish({ failure: { context: 'meetingProcessing', error } })
  }

  /** Another device may have changed the open meeting, or deleted it: then it stays only for what was typed into it. */
  async #refreshDetail(): Promise<void> {
    const sessionId = this.#openId()
    if (!sessionId) return
    const answer = await desktopApi.meetingMode.getSession({ sessionId }).catch(() => null)
    if (!answer || this.#isGone || this.#openId() !== sessionId) return
    if (answer.success) this.publish({ detail: answer.data })
    else if (!hasMeetingDrafts(defaultDraftStorage(), sessionId)) this.publish({ detail: null, view: 'list' })
  }

  #openId(): string | undefined {
    const { view, detail } = this.getState()
    return view === 'detail' ? detail?.id : undefined
  }
}

function isCancelledByUser({ code, reason }: Failure): boolean {
  return code === ErrorCode.FileTranscriptionCancelled && reason?.key !== 'meetings.failure.account'
}

export function changesMeetings(event: DataChangedEvent): boolean {
  if (event.type !== 'cloud-sync') return event.type === 'meeting-changed'
  return ['meetings', 'meeting_memos', 'meeting_documents'].some((name) =>
    event.entities?.some((entity) => entity === name),
  )
}
