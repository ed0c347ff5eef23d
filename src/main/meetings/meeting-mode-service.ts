import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { errorText } from '../../shared/errors/explain-error.ts'
import { causeOf, ErrorCode, errorFrom, VyraError, wrapError } from '../../shared/errors.ts'
import type {
  MeetingLiveSession,
  MeetingMemo,
  MeetingProcessingProgress,
  MeetingState,
  MeetingStateInfo,
} from '../../shared/meetings/meetings.ts'
import { formatTranscriptTimestamp } from '../../shared/meetings/transcript-lines.ts'
import { type SharedMicrophone, shareMicrophone } from '../audio/shared-microphone.ts'
import { getCaptionService } from '../captions/caption-service.ts'
import { onAccountScopeChanged } from '../data/account-scope.ts'
import { onDatabaseStale } from '../data/database.ts'
import { syncQueue } from '../data/sync-queue.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { getLogger } from '../system/logger.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { getPopupTranslator } from '../windows/popup-texts.ts'
import { notifyOfCompletion } from './completion-notice.ts'
import { type MeetingEvents, sendToPages } from './meeting-events.ts'
import { insertMemo, memoForFinishedMeeting } from './meeting-memos.ts'
import { loadSessionDetail } from './meeting-records.ts'
import { type LocalRecordingLedger, syncStateRecordingLedger } from './recording/local-recording-ledger.ts'
import {
  type LineCorrection,
  MeetingRecordingSession,
  type MeetingRecordingSnapshot,
} from './recording/meeting-recording-session.ts'
import { RecordingKeeper } from './recording/recording-keeper.ts'
import { type RecordingOutcome, updateMeeting, wordsOf } from './recording/recording-rows.ts'
import type { MeetingCaptions } from './recording/recording-sources.ts'
import { liveSessionOf, stateInfoOf } from './recording/recording-views.ts'
import { RecordingWatch } from './recording/recording-watch.ts'

/** At quit: the captions' own end, and everyone else's, has to fit into the same few seconds. */
const LAST_WORDS_MS = 1500

const log = getLogger('MeetingModeService')

interface RunningImport {
  cancel(): void
  ended: Promise<void>
}

interface Dependencies {
  ledger?: LocalRecordingLedger
  captions?: () => MeetingCaptions
  microphone?: () => SharedMicrophone
}

/** Records one meeting at a time: its sound goes to disk as it comes, its lines to the database every few seconds. */
export class MeetingModeService extends EventEmitter<MeetingEvents> {
  readonly #keeper: RecordingKeeper
  readonly #captions: () => MeetingCaptions
  readonly #microphone: () => SharedMicrophone
  #state: MeetingState = 'idle'
  #isActive = false
  #import: RunningImport | undefined
  #isShutDown = false
  #current: MeetingRecordingSession | undefined
  #stopInFlight: Promise<void> | undefined
  #watch = this.#createWatch()
  #lastFinalizedId: string | undefined

  constructor({
    ledger = syncStateRecordingLedger,
    captions = getCaptionService,
    microphone = shareMicrophone,
  }: Dependencies = {}) {
    super()
    this.#keeper = new RecordingKeeper(ledger)
    this.#captions = captions
    this.#microphone = microphone
    sendToPages(this)
    onDatabaseStale(() => this.#checkpointTranscript())
    onAccountScopeChanged(() => {
      try {
        this.recoverInterruptedSessions()
      } catch (thrown) {
        log.warn(`중단된 회의 정리 실패: ${causeOf(thrown)}`)
      }
    })
  }

  getState(): MeetingState {
    return this.#state
  }

  getStateInfo(): MeetingStateInfo {
    return stateInfoOf(this.#state, this.#current, this.#watch.problems, this.#import !== undefined)
  }

  getLiveSession(): MeetingLiveSession | null {
    return this.#current ? liveSessionOf(this.#state, this.#current) : null
  }

  /** From the accepted start until the recording is saved. */
  isMeetingModeActive(): boolean {
    return this.#isActive
  }

  recoverInterruptedSessions(): number {
    return this.#keeper.closeInterrupted(this.#current?.id)
  }

  /** Keeps recordings and other imports out until the answered function is called. */
  claimForImport(cancel: () => void): () => void {
    if (this.#state !== 'idle' || this.#import) {
      throw new VyraError(ErrorCode.MeetingAlreadyRecording, '다른 회의 녹음 또는 파일 가져오기가 진행 중입니다')
    }
    const { promise: ended, resolve } = Promise.withResolvers<void>()
    this.#import = { cancel, ended }
    this.#sendState()
    return () => {
      this.#import = undefined
      resolve()
      this.#sendState()
    }
  }

  async startRecording({ force = false }: { force?: boolean } = {}): Promise<{ sessionId: string; startedAt: number }> {
    if (force) await this.forceReset()
    this.#refuseWhenBusy()
    const captions = this.#captions()
    if (captions.getState() !== 'inactive') {
      if (!force) {
        throw new VyraError(
          ErrorCode.MeetingAlreadyRecording,
          '실시간 자막 모드가 아직 실행 중입니다. 자막을 먼저 종료하거나 강제 초기화 후 시작해주세요.',
        ).because('meetings.failure.captionsOn')
      }
      await captions.stop().catch(() => {})
      this.#refuseWhenBusy()
    }
    this.#setState('recording')
    this.#isActive = true
    const session = this.#openSession(captions)
    session.attachCaption()
    session.attachAudio()
    // Recorded from the first moment, however long the speech model takes to load.
    const microphone = this.#microphone()
    microphone.start().catch(() => {})
    try {
      await captions.start({ owner: 'meeting', audioSource: 'mic', showOverlay: false, persistHistory: false })
    } catch (thrown) {
      // A stop or a reset that came while the speech model loaded has saved the meeting by now, or will.
      if (!this.#isRecording(session)) throw notRecording()
      this.#failStart(session, thrown)
      throw thrown
    } finally {
      void microphone.stop()
    }
    if (!this.#isRecording(session)) throw notRecording()
    session.joinCaptions()
    this.#watch.start(session, captions)
    log.info(`회의 녹음 시작: sessionId=${session.id}`)
    this.#sendState()
    syncQueue.pushOne('meetings', session.id, [])
    return { sessionId: session.id, startedAt: session.startedAt }
  }

  addMemo(content: string, meetingId?: string): MeetingMemo {
    if (!content.trim()) throw new VyraError(ErrorCode.MeetingNotRecording, '메모 내용이 비어 있습니다')
    const live = this.#state === 'recording' ? this.#current : undefined
    const isLive = live !== undefined && (!meetingId || meetingId === live.id)
    const memo = isLive
      ? live.addMemo(randomUUID(), content)
      : memoForFinishedMeeting(content.trim(), meetingId?.trim() || undefined, this.#lastFinalizedId)
    if (!memo) throw notRecording()
    try {
      insertMemo(memo)
    } catch (thrown) {
      if (isLive) live.removeMemo(memo)
      throw thrown
    }
    this.emit('memo-added', memo)
    const time = formatTranscriptTimestamp(memo.timestampMs)
    if (isLive) log.debug(`메모 추가: [${time}] ${content.length}자`)
    else log.debug(`사후 회의 메모 추가: sessionId=${memo.sessionId}, [${time}] ${content.length}자`)
    syncQueue.pushOne('meeting_memos', memo.id, [])
    return memo
  }

  /** Also while the last words of a stopped recording are awaited. What was accepted outlives the program. */
  correctLine(sessionId: string, segmentId: string, text: string): LineCorrection | 'not-live' {
    const session = this.#current
    if (session?.id !== sessionId) return 'not-live'
    const result = session.correctLine(segmentId, text)
    if (result === 'ok') this.#keeper.saveSoFar(session)
    return result
  }

  /** Answers when the meeting is saved. Callers at the same time share one stop. */
  async stopRecording(): Promise<void> {
    if (!this.#stopInFlight) {
      const session = this.#current
      if (this.#state !== 'recording' || !session) throw notRecording()
      const run = this.#stopSession(session).finally(() => {
        if (this.#stopInFlight === run) this.#stopInFlight = undefined
      })
      this.#stopInFlight = run
    }
    await this.#stopInFlight
  }

  async forceReset(): Promise<void> {
    log.warn('MeetingModeService: forceReset 실행')
    if (this.#import) {
      this.#import.cancel()
      await this.#import.ended
    }
    this.#watch.stop()
    const session = this.#current
    if (session && !session.isStopping) {
      this.#rescue(session.checkpoint(), true, (message) => log.warn(`forceReset 전사 저장 실패: ${message}`))
      session.detach()
      this.#current = undefined
    }
    await this.#captions()
      .stop()
      .catch(() => {})
    // It saves the recording itself, from the words that the captions have just finished.
    await this.#stopInFlight?.catch(() => {})
    if (this.#current && this.#current !== session) return
    this.#release()
    this.#setState('idle')
    this.#sendState()
  }

  /** The program ends: everything is saved before anything is waited for. */
  async shutdown(): Promise<void> {
    this.#isShutDown = true
    this.#watch.stop()
    this.#keeper.retryUnsaved()
    const session = this.#current
    if (!session) return
    const save = (snapshot: MeetingRecordingSnapshot) =>
      this.#rescue(snapshot, false, (message) => log.error(`종료 중 회의 저장 실패: ${message}`))
    save(session.checkpoint())
    this.#watch.release()
    this.#current = undefined
    this.#isActive = false
    this.#state = 'idle'
    // What is late is written down from the sound at the next start.
    const last = await withTimeLimit(session.stop(), LAST_WORDS_MS, () => undefined)
    if (last) save(last)
  }

  #refuseWhenBusy(): void {
    if (this.#state === 'idle' && !this.#import) return
    const error = new VyraError(
      ErrorCode.MeetingAlreadyRecording,
      `회의 모드가 이미 실행 중입니다 (${this.#state}). 이전 회의를 종료하거나 강제 초기화 후 다시 시도해주세요.`,
    )
    throw this.#import ? error.because('meetings.failure.importing') : error
  }

  #isRecording(session: MeetingRecordingSession): boolean {
    return this.#current === session && !session.isStopping
  }

  #openSession(captions: MeetingCaptions): MeetingRecordingSession {
    const id = randomUUID()
    const startedAt = Date.now()
    try {
      this.#keeper.begin(id, startedAt)
    } catch (thrown) {
      this.#isActive = false
      this.#setState('idle')
      throw wrapError(thrown, ErrorCode.DBWriteFailed)
    }
    this.#watch.release()
    this.#watch = this.#createWatch()
    this.#current = new MeetingRecordingSession(id, startedAt, captions, {
      onSegment: (segment) => this.emit('segment', segment),
      onSegmentUpdated: (update) => this.emit('segment-updated', update),
      onAudioSinkError: (error) => {
        log.warn(`회의 오디오 디스크 스트리밍 실패: ${causeOf(error)}`)
        if (this.#state !== 'recording' || this.#isShutDown) return
        this.#watch.loseSound('disk', wrapError(error, ErrorCode.MeetingProcessingFailed))
      },
      onAudioSinkBack: () => this.#watch.problems.end('disk'),
    })
    return this.#current
  }

  #failStart(session: MeetingRecordingSession, thrown: unknown): void {
    // What somebody has said already is written down once the recogniser works.
    if (session.hadVoiceBefore) {
      this.#rescue(session.checkpoint(), true, (message) => log.warn(`시작 실패한 회의 저장 실패: ${message}`))
    } else {
      this.#keeper.saveFailure(session.id, errorText(thrown, getPopupTranslator()))
    }
    session.detach()
    this.#current = undefined
    this.#isActive = false
    this.#setState('idle')
    // A page that was opened while the speech model loaded shows a recording, and none knows of the failed one.
    this.#sendState()
    safeSendToRenderer('app:dataChanged', { type: 'meeting-changed', sessionId: session.id })
    const { code } = wrapError(thrown, ErrorCode.UnknownError)
    this.emit('start-failed', new VyraError(code, causeOf(thrown)).because('meetings.error.general.title'))
  }

  #checkpointTranscript(): void {
    const session = this.#current
    if (!session || session.isStopping || this.#state !== 'recording') return
    this.#keeper.saveSoFar(session)
  }

  async #stopSession(session: MeetingRecordingSession): Promise<void> {
    this.#watch.stop()
    // The recogniser's last words can take minutes, and the program may not live to hear them.
    this.#checkpointTranscript()
    this.#setState('processing')
    this.#sendState()
    const snapshot = await session.stop()
    if (!this.#isShutDown) this.#postProcess(snapshot)
  }

  /** In one go, so that nobody sees a half-saved recording. */
  #postProcess(snapshot: MeetingRecordingSnapshot): void {
    const { id, endedAt, durationMs, segments } = snapshot
    try {
      updateMeeting(id, { endedAt, durationMs })
      syncQueue.pushOne('meetings', id)
      log.info(`회의 녹음 종료: sessionId=${id}, segments=${segments.length}`)
      this.#setState('processing')
      this.#sendState()
      updateMeeting(id, { status: 'processing' })
      syncQueue.pushOne('meetings', id)
      this.#sendProgress(id, 'merging', 40)
      this.#sendProgress(id, 'saving', 80)
      this.#keeper.save(snapshot, this.#outcome())
      this.#lastFinalizedId = id
      this.#sendProgress(id, 'notifying', 95)
      notifyOfCompletion({ hasAllWords: !snapshot.gaps.words?.length })
      this.#sendProgress(id, 'notifying', 100)
      const detail = loadSessionDetail(id)
      if (detail) this.emit('session-completed', detail)
      this.#finish(id)
      log.info(`회의 전사 저장 완료: sessionId=${id}`)
    } catch (thrown) {
      this.#failPostProcessing(snapshot, thrown)
    }
  }

  #failPostProcessing(snapshot: MeetingRecordingSnapshot, thrown: unknown): void {
    const { id, endedAt, durationMs } = snapshot
    const changes = { ...wordsOf(snapshot), endedAt, durationMs }
    const error = errorFrom(thrown, ErrorCode.MeetingProcessingFailed, '후처리 실패')
    const reason = errorText(error, getPopupTranslator())
    if (!this.#keeper.saveFailure(id, reason, changes)) this.#keeper.saveLater(snapshot, this.#outcome())
    this.#finish(id)
    this.emit('error', error)
    log.error(`후처리 실패: ${error.message}`)
  }

  #outcome(isInterrupted = false): RecordingOutcome {
    return { isInterrupted, hadCaptionFailures: this.#watch.problems.hadCaptionFailures }
  }

  #createWatch(): RecordingWatch {
    return new RecordingWatch({
      onCheckpoint: () => this.#checkpointTranscript(),
      onProblems: () => this.#sendState(),
      onSoundLost: (error) => this.emit('sound-lost', error),
    })
  }

  /** Saves what there is, for a recording that no stop will save. */
  #rescue(snapshot: MeetingRecordingSnapshot, isInterrupted: boolean, onFailure: (message: string) => void): void {
    const outcome = this.#outcome(isInterrupted)
    try {
      this.#keeper.save(snapshot, outcome)
      if (!isInterrupted) log.info(`종료 중 회의 저장: sessionId=${snapshot.id}`)
    } catch (thrown) {
      onFailure(causeOf(thrown))
      this.#keeper.saveLater(snapshot, outcome)
    }
  }

  #finish(id: string): void {
    if (this.#current && this.#current.id !== id) return
    this.#release()
    this.#setState('idle')
    this.#sendState()
  }

  #release(): void {
    this.#watch.release()
    this.#current?.detach()
    this.#current = undefined
    this.#isActive = false
  }

  #setState(state: MeetingState): void {
    this.#state = state
    this.emit('state-changed', state)
  }

  #sendState(): void {
    safeSendToRenderer('meetingMode:stateChanged', this.getStateInfo())
  }

  #sendProgress(sessionId: string, step: MeetingProcessingProgress['step'], percent: number): void {
    this.emit('processing-progress', { sessionId, step, percent })
  }
}

let service: MeetingModeService | undefined

export function getMeetingModeService(): MeetingModeService {
  service ??= new MeetingModeService()
  return service
}

function notRecording(): VyraError {
  return new VyraError(ErrorCode.MeetingNotRecording, '녹음 중이 아닙니다')
}
