import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type {
  CaptionAudioSource,
  CaptionDelta,
  CaptionOverlayConfig,
  CaptionOwner,
  CaptionSegment,
  CaptionSegmentUpdate,
  CaptionSessionSummary,
  CaptionStartOptions,
  CaptionState,
} from '../../shared/captions/captions.ts'
import { causeOf, ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import type { PayloadOf } from '../../shared/ipc/contract.ts'
import { joinTexts } from '../../shared/typing/text/joined-texts.ts'
import { countLexicalWords } from '../../shared/typing/text/lexical-words.ts'
import { keepMicrophone } from '../audio/kept-microphone.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { CaptionAudioSources } from './caption-audio-sources.ts'
import { type CaptionPorts, createCaptionPorts, type HeardByBoth } from './caption-ports.ts'
import type { CaptionedWords } from './caption-records.ts'
import { CaptionRefiner } from './caption-refiner.ts'
import { CaptionSession, type CaptionTrackName } from './caption-session.ts'
import { isDesktopSoundAllowed } from './desktop-sound.ts'
import type { MissedSound } from './streaming-caption-track.ts'

const TICK_INTERVAL_MS = 250
/** At quit the records can't wait for an engine that doesn't answer, */
const LAST_WORDS_AT_QUIT_MS = 2000
/** and whoever resets a meeting has waited long enough. */
const LAST_WORDS_AT_RESET_MS = 3000

const DEFAULT_OPTIONS = { owner: 'user', showOverlay: true, persistHistory: true } as const
const SOURCES: readonly CaptionAudioSource[] = ['mic', 'system', 'both']

export interface CaptionEvents {
  'state-changed': [state: CaptionState]
  delta: [CaptionDelta]
  segment: [CaptionSegment]
  'segment-updated': [CaptionSegmentUpdate]
  /** What a recording of the same sound has to have written down later. */
  missed: [MissedSound]
  /** What failed for good, a start or the record, is told when the captions are inactive; otherwise they try again. */
  failure: [error: VyraError, owner: CaptionOwner]
  'system-sound-missing': [VyraError]
  /** They go on when it is back. A meeting tells of its own. */
  'microphone-lost': [VyraError]
  'session-saved': [CaptionSessionSummary]
}

type SessionOptions = Required<Omit<CaptionStartOptions, 'audioSource'>> & Pick<CaptionStartOptions, 'audioSource'>

const log = getLogger('CaptionService')

/** Live captions, for the user or for a meeting that is being recorded: one session at a time. */
export class CaptionService extends EventEmitter<CaptionEvents> {
  readonly #ports: CaptionPorts
  readonly #refiner: CaptionRefiner
  readonly #config: CaptionOverlayConfig = {
    fontSize: 18,
    opacity: 0.85,
    maxLines: 3,
    autoClearMs: 5000,
    audioSource: 'mic',
  }
  #state: CaptionState = 'inactive'
  #options: SessionOptions = DEFAULT_OPTIONS
  #session: CaptionSession | null = null
  #ticks: NodeJS.Timeout | undefined
  #releaseMicrophone: (() => void) | undefined
  /** A start that finds another number when it resumes was stopped or overtaken meanwhile. */
  #starts = 0
  #stopping: Promise<CaptionSessionSummary | null> | null = null
  #disposed = false
  /** Ends a stop's wait for the last words. */
  #outOfTime = Promise.withResolvers<void>()

  constructor(ports: CaptionPorts = createCaptionPorts()) {
    super()
    this.#ports = ports
    this.#refiner = new CaptionRefiner(ports, {
      current: () => (this.#state === 'active' ? (this.#session?.segments ?? []) : []),
      replace: (line, text) => this.#replaceText(line, text),
    })
  }

  getState(): CaptionState {
    return this.#state
  }

  getOwner(): CaptionOwner | null {
    return this.#state === 'inactive' ? null : this.#options.owner
  }

  /** How much of the newest sound has no words yet. */
  get unwrittenMs(): number {
    return this.#session?.unwrittenMs ?? 0
  }

  /** All that the captions have of the newest sound, silence included. */
  get bufferedMs(): number {
    return this.#session?.bufferedMs ?? 0
  }

  getConfig(): CaptionOverlayConfig {
    return { ...this.#config }
  }

  setConfig(change: Partial<CaptionOverlayConfig>): void {
    Object.assign(this.#config, change)
    log.debug(`Caption config updated: ${JSON.stringify(this.#config)}`)
    this.#ports.overlay.send('caption:config', this.getConfig())
  }

  /** Resolves when the session listens. */
  async start(options: CaptionStartOptions = {}): Promise<void> {
    if (this.#disposed) {
      throw new VyraError(ErrorCode.CaptionStartFailed, 'CaptionService가 이미 dispose되었습니다')
    }
    if (this.#state !== 'inactive') {
      throw new VyraError(ErrorCode.CaptionAlreadyActive, `캡션이 이미 활성 상태입니다: ${this.#state}`)
    }
    this.#options = {
      owner: options.owner ?? DEFAULT_OPTIONS.owner,
      showOverlay: options.showOverlay ?? DEFAULT_OPTIONS.showOverlay,
      persistHistory: options.persistHistory ?? DEFAULT_OPTIONS.persistHistory,
      audioSource: options.audioSource,
    }
    this.#outOfTime = Promise.withResolvers()
    const start = ++this.#starts
    const wasCancelled = () => start !== this.#starts || this.#disposed
    this.#refiner.reset()
    this.#setState('starting')
    let modelId: string | null = null
    let sources: CaptionAudioSources | undefined
    try {
      if (this.#options.showOverlay) this.#showOverlay()
      await this.#ports.engine.initialize()
      if (wasCancelled()) throw cancelled()
      const captionModelId = configGet('captionSttModelId')
      if (captionModelId) {
        modelId = captionModelId
        await this.#ports.engine.ensureAuxModel(captionModelId)
        if (wasCancelled()) throw cancelled()
      }
      const source = this.#chooseSource()
      log.info(`Caption audioSource: ${source} (owner: ${this.#options.owner})`)
      sources = this.#createSources()
      const session = this.#createSession(source, modelId, sources)
      this.#session = session
      await sources.acquire(source, {
        onMicChunk: (chunk) => {
          // The first words may come before the start is complete.
          if (this.#state !== 'stopping') session.push('mic', chunk)
        },
      })
      if (wasCancelled()) throw cancelled()
      this.#ticks = setInterval(() => session.tick(), TICK_INTERVAL_MS)
      this.#setState('active')
      if (session.hearsMicrophone && this.#options.owner === 'user') {
        this.#releaseMicrophone = keepMicrophone({ onLost: (error) => this.emit('microphone-lost', error) })
      }
      this.#ports.play('recording-start')
      log.info(`Live Caption 시작: sessionId=${session.id}`)
    } catch (thrown) {
      // The stop that cancelled it has released them; by now the desktop's sound may be a newer session's.
      if (!wasCancelled()) await sources?.release()
      if (wasCancelled()) {
        // A newer session may be using the model by now.
        if (modelId && ['inactive', 'stopping'].includes(this.#state)) void this.#ports.engine.releaseAuxModel()
        log.info('캡션 시작 취소: 로딩 중 정지됨')
        throw cancelled()
      }
      this.#session = null
      this.#hideOverlay()
      if (modelId) void this.#ports.engine.releaseAuxModel()
      const { owner } = this.#options
      this.#options = DEFAULT_OPTIONS
      this.#setState('inactive')
      const error = wrapError(thrown, ErrorCode.CaptionStartFailed, '캡션 시작 실패')
      this.#report(error, owner)
      throw error
    }
  }

  /**
   * Answers what was said; null when that was nothing, and false when the session belongs to somebody
   * else. Without an owner it stops whosever session it is.
   */
  stop(owner?: CaptionOwner): Promise<CaptionSessionSummary | null | false> {
    if (this.#state === 'inactive') {
      log.warn(`캡션 중지 불가: 현재 상태=${this.#state}`)
      return Promise.resolve(null)
    }
    if (owner && owner !== this.#options.owner) {
      log.warn(`캡션 중지 거부: 세션 소유자=${this.#options.owner}, 요청=${owner}`)
      return Promise.resolve(false)
    }
    if (!owner && this.#options.owner === 'meeting') this.#limitLastWords(LAST_WORDS_AT_RESET_MS)
    if (this.#stopping) return this.#stopping
    this.#starts++
    const stopping = Promise.resolve().then(() => this.#stop())
    this.#stopping = stopping
    this.#setState('stopping')
    this.#refiner.reset()
    return stopping
  }

  async dispose(): Promise<void> {
    if (this.#disposed) return
    this.#disposed = true
    this.#refiner.reset()
    this.#limitLastWords(LAST_WORDS_AT_QUIT_MS)
    if (this.#state !== 'inactive') await this.stop()
    this.removeAllListeners()
    log.info('CaptionService disposed')
  }

  /** Sound of the desktop, as the main window's page captures it. */
  onSystemAudioData(audio: Uint8Array): void {
    if (this.#state === 'active') this.#session?.push('system', audio)
  }

  /** Captions of nothing else would stay empty. */
  async onSystemAudioFailed(): Promise<void> {
    if (!this.#session) return
    const error = new VyraError(ErrorCode.CaptionStartFailed, 'The sound of the desktop can’t be captured')
    log.warn(error.message)
    if (!this.#session.hearsMicrophone) await this.stop()
    this.emit(
      'system-sound-missing',
      error.because(isDesktopSoundAllowed() ? 'error.systemSound' : 'error.systemSoundAccess'),
    )
  }

  #limitLastWords(milliseconds: number): void {
    setTimeout(this.#outOfTime.resolve, milliseconds).unref()
  }

  async #stop(): Promise<CaptionSessionSummary | null> {
    const session = this.#session
    const { persistHistory } = this.#options
    clearInterval(this.#ticks)
    this.#releaseMicrophone?.()
    this.#releaseMicrophone = undefined
    if (session) {
      await Promise.race([session.flush(), this.#outOfTime.promise])
      await session.end()
      if (session.modelId) void this.#ports.engine.releaseAuxModel()
    }
    this.#hideOverlay()
    const summary = session && this.#summarise(session, persistHistory)
    this.#session = null
    this.#options = DEFAULT_OPTIONS
    this.#stopping = null
    this.#setState('inactive')
    this.#ports.play('recording-stop')
    log.info('Live Caption 중지')
    if (summary && persistHistory) {
      this.emit('session-saved', summary)
      this.#ports.tellMainWindow('caption:sessionSaved', summary)
      if (summary.historyId) this.#ports.tellMainWindow('app:dataChanged', { type: 'session-completed' })
    }
    return summary
  }

  #summarise(session: CaptionSession, persistHistory: boolean): CaptionSessionSummary | null {
    const { id, startedAt, segments } = session
    if (segments.length === 0) return null
    const endedAt = steadyNow()
    const totalDurationMs = endedAt - startedAt
    let historyId: string | null = null
    if (persistHistory) {
      try {
        const said = wordsOf(session)
        historyId = this.#ports.keep(session.id, said)
        const length = `${said.wordCount}단어, ${Math.round(totalDurationMs / 1000)}초`
        log.info(`캡션 세션 저장: ${segments.length}개 세그먼트, ${length}`)
      } catch (thrown) {
        const error = wrapError(thrown, ErrorCode.DBWriteFailed, '캡션 세션 저장 실패')
        // Not before they have ended: what fails until then, captions get over by themselves.
        void this.#stopping?.then(() => this.#report(error, 'user'))
      }
    }
    return { sessionId: id, historyId, segments: [...segments], startedAt, endedAt, totalDurationMs }
  }

  #chooseSource(): CaptionAudioSource {
    if (this.#options.audioSource) return this.#options.audioSource
    const chosen = configGet('captionAudioSource')
    if (SOURCES.includes(chosen)) this.#config.audioSource = chosen
    return this.#config.audioSource
  }

  #createSources(): CaptionAudioSources {
    return new CaptionAudioSources({
      mic: this.#ports.microphone,
      system: {
        requestStart: () => this.#ports.tellMainWindow('caption:startSystemAudio', {}),
        requestStop: () => this.#ports.tellMainWindow('caption:stopSystemAudio', {}),
      },
      onReleaseError: (stage, error) => log.warn(`캡션 오디오 해제 실패(${stage}): ${causeOf(error)}`),
    })
  }

  #createSession(source: CaptionAudioSource, modelId: string | null, sources: CaptionAudioSources): CaptionSession {
    const session: CaptionSession = new CaptionSession(
      this.#ports,
      source,
      modelId,
      sources,
      {
        onPartial: (text, stable) => {
          if (this.#state === 'active' && this.#session === session) {
            const delta: CaptionDelta = { text, stable, isFinal: false }
            this.emit('delta', delta)
            this.#tell('caption:delta', delta)
          }
        },
        onNothing: () => {
          if (this.#session === session) this.#tell('caption:delta', { text: '', stable: '', isFinal: true })
        },
        onFinal: (text, track, beganAt) => {
          if (this.#session === session) this.#commit(session, text, track, beganAt)
        },
        onMissed: (sound) => {
          if (this.#session === session) this.emit('missed', sound)
        },
        onError: (error) => {
          // An engine that hung fails long after its session.
          if (this.#session === session) this.#report(error, this.#options.owner)
        },
      },
      this.#options.owner === 'meeting',
    )
    return session
  }

  #commit(session: CaptionSession, recognised: string, track: CaptionTrackName, beganAt: number): void {
    const { text, corrections } = this.#ports.glossary.correct(recognised)
    if (!text.trim()) return
    if (corrections.length > 0) log.info(`자막 학습 어휘 교정 ${corrections.length}건 (${track})`)
    const timestamp = Math.min(steadyNow(), beganAt)
    const segment: CaptionSegment = { id: randomUUID(), text: text.trim(), timestamp, isFinal: true }
    session.segments.push(segment)
    if (this.#options.persistHistory) this.#ports.note(session.id, wordsOf(session))
    this.emit('segment', segment)
    this.#tell('caption:segment', segment)
    log.debug(`자막 확정(${track}): ${segment.text.length} characters`)
    if (this.#state === 'active' && !this.#disposed) this.#refiner.enqueue(segment)
  }

  /** In place: the session's record and whoever was told of the line hold the same object. */
  #replaceText(line: CaptionSegment, text: string): void {
    if (line.text === text) return
    line.text = text
    const update: CaptionSegmentUpdate = { id: line.id, text }
    this.#tell('caption:segmentUpdated', update)
    this.emit('segment-updated', update)
  }

  #showOverlay(): void {
    this.#ports.overlay.show()
    this.#ports.overlay.send('caption:config', this.getConfig())
    // Again: when the state changed the overlay may not have existed yet.
    this.#ports.overlay.send('caption:stateChanged', { state: this.#state })
  }

  #hideOverlay(): void {
    try {
      this.#ports.overlay.hide()
    } catch (thrown) {
      log.warn(`캡션 오버레이 숨기기 실패: ${causeOf(thrown)}`)
    }
  }

  #report(error: VyraError, owner: CaptionOwner): void {
    log.error(error.message)
    try {
      this.emit('failure', error, owner)
    } catch (thrown) {
      log.warn(`caption failure listener threw: ${causeOf(thrown)}`)
    }
  }

  #setState(state: CaptionState): void {
    if (state === this.#state) return
    log.debug(`CaptionState: ${this.#state} -> ${state}`)
    this.#state = state
    this.emit('state-changed', state)
    this.#tell('caption:stateChanged', { state })
  }

  #tell<Name extends HeardByBoth>(channel: Name, payload: PayloadOf<Name>): void {
    this.#ports.overlay.send(channel, payload)
    this.#ports.tellMainWindow(channel, ...([payload] as never))
  }
}

function wordsOf({ startedAt, segments }: CaptionSession): CaptionedWords {
  const text = joinTexts(segments.map((segment) => segment.text))
  return { text, wordCount: countLexicalWords(text), durationSec: (steadyNow() - startedAt) / 1000 }
}

const cancelled = () => new VyraError(ErrorCode.CaptionStartFailed, '캡션 시작이 취소되었습니다')

let service: CaptionService | undefined

export function getCaptionService(): CaptionService {
  service ??= new CaptionService()
  return service
}
