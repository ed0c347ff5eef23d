import { EventEmitter } from 'node:events'
import { causeOf, reasonOf } from '../../shared/errors.ts'
import { UPDATE_FEED_URL } from '../../shared/updates/update-feed.ts'
import type { UpdateStatus } from '../../shared/updates/update-status.ts'
import type { UpdateChannel } from '../../shared/updates/version-order.ts'
import { configSet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'
import type { UpdateAvailableInfo, UpdaterHandlers, UpdaterPort } from './shell-updater.ts'
import { deviceId, resolveChannel, skippedVersion, withdrawSkip } from './stored-choices.ts'
import { availableEvent, type UpdateEvents } from './update-events.ts'
import {
  DEFAULT_UPDATE_POLICY,
  evaluateUpdateOffer,
  shouldPromptForUpdate,
  type UpdateDecision,
  type UpdatePolicy,
  type UpdatePromptRecord,
} from './update-policy.ts'
import { type UpdateServiceDeps, withDefaultPorts } from './update-ports.ts'
import type { UpdatePrompter } from './update-prompter.ts'
import {
  describeBlock,
  IDLE_UPDATE_SESSION,
  nextUpdateAction,
  reduceUpdateSession,
  type UpdateAction,
  type UpdateBlockReason,
  type UpdateSessionEvent,
  type UpdateTrigger,
} from './update-session.ts'

/** Start-up loads models and has better things to do. */
const INITIAL_CHECK_DELAY_MS = 15_000
const CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000

const log = getLogger('UpdateService')

/** Holds state, timers and ports. What is to be done with an update is decided in update-session.ts, each time anew. */
export class UpdateService extends EventEmitter<UpdateEvents> {
  readonly #deps: UpdateServiceDeps
  #isInitialized = false
  #timers: NodeJS.Timeout[] = []
  #updater: UpdaterPort | undefined
  #policy: UpdatePolicy = DEFAULT_UPDATE_POLICY
  #channel: UpdateChannel = 'latest'
  #session = IDLE_UPDATE_SESSION
  /** What the updater would download now: its download takes no version. */
  #offeredVersion: string | null = null
  #lastPrompt: UpdatePromptRecord | null = null
  #isAskingForRestart = false
  #status: Omit<UpdateStatus, 'currentVersion' | 'channel'> = {
    phase: 'idle',
    version: null,
    isMandatory: false,
    skipped: false,
    progress: null,
    lastCheckedAt: null,
    error: null,
  }

  /** Questions wait for it: their window takes the keyboard from whoever types. */
  untilHandsAreFree: () => Promise<void> = async () => {}

  constructor(deps: Partial<UpdateServiceDeps> = {}) {
    super()
    this.#deps = withDefaultPorts(deps)
  }

  initialize(): void {
    if (this.#isInitialized) return
    this.#isInitialized = true
    this.#updater = this.#deps.createUpdater(this.#handlers())
    if (!this.#updater) {
      this.#setStatus({ phase: 'disabled' })
      return
    }
    this.#applyChannel(resolveChannel(DEFAULT_UPDATE_POLICY.defaultChannel))
    const check = () => inBackground(this.checkForUpdates())
    this.#timers = [setTimeout(check, INITIAL_CHECK_DELAY_MS), setInterval(check, CHECK_INTERVAL_MS)]
    log.info(`자동 업데이트 활성 — feed: ${UPDATE_FEED_URL}`)
  }

  dispose(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.#timers = []
  }

  getStatus(): UpdateStatus {
    return { ...this.#status, currentVersion: this.#deps.currentVersion(), channel: this.#channel }
  }

  getChannel(): UpdateChannel {
    return this.#channel
  }

  getPolicy(): UpdatePolicy {
    return this.#policy
  }

  setChannel(channel: UpdateChannel): void {
    configSet('updateChannel', channel)
    this.#applyChannel(channel)
    log.info(`업데이트 채널 전환: ${channel}`)
  }

  skipVersion(version: string): void {
    configSet('skippedUpdateVersion', version)
    log.info(`버전 v${version} 건너뛰기 등록 완료`)
  }

  async checkForUpdates(): Promise<void> {
    if (!this.#updater) return
    await this.#refreshPolicy()
    await this.#run({ type: 'policy-refreshed' })
    if (this.#policy.killSwitch) {
      log.info('원격 킬 스위치 활성 — 업데이트 확인 중단')
      this.#setStatusWhileEmpty({ phase: 'up-to-date', lastCheckedAt: this.#deps.now() })
      return
    }
    if (this.#session.payload?.phase === 'downloading') return
    if (this.#session.consenting) {
      log.info(`v${this.#session.consenting} 동의 대화상자 대기 중 — 이번 체크 생략`)
      return
    }
    try {
      await this.#updater.checkForUpdates()
    } catch (thrown) {
      log.warn(`checkForUpdates 실패: ${causeOf(thrown)}`)
    }
  }

  /** The user's consent to what was offered last. */
  async startDownload(): Promise<void> {
    const version = this.#offeredVersion
    if (!version) return
    if (skippedVersion() === version) withdrawSkip()
    await this.#consent(version)
  }

  async installNow(): Promise<void> {
    if (!this.#updater || this.#session.payload?.phase !== 'downloaded') return
    await this.#refreshPolicy()
    await this.#run({ type: 'restart-answered', answer: 'restart' })
  }

  async handleUpdateAvailable({ version, releaseNotes }: UpdateAvailableInfo): Promise<void> {
    this.#offeredVersion = version
    const currentVersion = this.#deps.currentVersion()
    const offer = evaluateUpdateOffer({
      ...this.#gateContext(),
      targetVersion: version,
      skippedVersion: skippedVersion(),
    })
    const { decision } = offer
    const lastCheckedAt = this.#deps.now()
    if (offer.action === 'ignore') {
      log.info(`v${version} 제안 무시 — ${this.#describeBlock(offer.reason)}`)
      const skipped = offer.reason === 'skipped'
      this.#setStatusWhileEmpty({
        phase: skipped ? 'available' : 'up-to-date',
        version: skipped ? version : null,
        isMandatory: false,
        skipped,
        lastCheckedAt,
      })
      return
    }

    this.emit(
      'update-available',
      availableEvent(offer, { version, releaseNotes, currentVersion, channel: this.#channel }),
    )
    const { mandatory } = decision
    this.#setStatusWhileEmpty({
      phase: 'available',
      version,
      isMandatory: mandatory,
      skipped: false,
      error: null,
      lastCheckedAt,
    })
    const { payload } = this.#session
    if (payload?.phase === 'downloading') return
    if (payload?.version === version) {
      // A check that failed in between, as offline, had hidden it.
      if (this.#status.phase !== 'downloaded') {
        this.#setStatus({ phase: 'downloaded', version, isMandatory: mandatory, error: null, lastCheckedAt })
      }
      return
    }
    if (offer.action === 'force-download') {
      log.info(`v${version} 강제 설치 (${decision.reason})`)
      inBackground(this.#consent(version))
      return
    }
    await this.#askForConsent(version, releaseNotes, mandatory)
  }

  #handlers(): UpdaterHandlers {
    return {
      onChecking: () => {
        log.info('업데이트 확인 중...')
        this.emit('checking-for-update')
        this.#setStatusWhileEmpty({ phase: 'checking', error: null })
      },
      onAvailable: (info) => {
        log.info(`업데이트 발견: v${info.version} (채널 ${this.#channel})`)
        inBackground(this.handleUpdateAvailable(info))
      },
      onNotAvailable: (version) => {
        log.info(`최신 버전 사용 중: v${version}`)
        this.emit('update-not-available', { version })
        this.#setStatus({
          phase: 'up-to-date',
          version: null,
          isMandatory: false,
          skipped: false,
          lastCheckedAt: this.#deps.now(),
        })
      },
      onProgress: (progress) => {
        this.emit('download-progress', progress)
        this.#setStatus({ phase: 'downloading', progress })
      },
      onDownloaded: (version) => {
        this.#reduce({ type: 'download-finished', version })
        log.info(`업데이트 다운로드 완료: v${version}`)
        this.emit('update-downloaded', { version })
        this.#setStatus({ phase: 'downloaded', version, progress: null, error: null })
        inBackground(this.#run({ type: 'download-finished' }))
      },
      onError: (error) => {
        const message = causeOf(error)
        this.#failDownload()
        log.warn(`업데이트 체크 또는 다운로드 실패: ${message}`)
        this.emit('update-error', { message })
        this.#setStatus({ ...failureStatus(error), lastCheckedAt: this.#deps.now() })
      },
    }
  }

  async #askForConsent(version: string, releaseNotes: unknown, mandatory: boolean) {
    if (this.#session.consenting) return
    const now = this.#deps.now()
    if (!shouldPromptForUpdate(this.#lastPrompt, { version, mandatory }, now)) {
      log.info(`v${version} 은 최근에 물어봤음 — 다음 간격까지 다시 묻지 않음`)
      return
    }
    this.#lastPrompt = { version, mandatory, at: now }
    this.#reduce({ type: 'consent-opened', version })
    let answer: Awaited<ReturnType<UpdatePrompter['askConsent']>>
    try {
      await this.untilHandsAreFree()
      // The main window offers it, too.
      const { payload } = this.#session
      if (payload?.phase === 'downloading' || payload?.version === version) return
      answer = await this.#deps.prompter.askConsent(version, releaseNotes, mandatory)
    } finally {
      this.#reduce({ type: 'consent-closed' })
    }
    if (answer === 'download') inBackground(this.#consent(version))
    else if (answer === 'skip' && !mandatory) this.skipVersion(version)
  }

  async #consent(version: string) {
    if (!this.#updater || this.#session.payload?.phase === 'downloading') return
    await this.#run({ type: 'consented', version, offeredVersion: this.#offeredVersion })
  }

  /** The plan is made and begun at once, with the session and the policy of this moment. */
  async #run(trigger: UpdateTrigger) {
    const action = nextUpdateAction(this.#session, trigger, this.#gateContext())
    if (this.#updater) await this.#execute(this.#updater, action)
  }

  async #execute(updater: UpdaterPort, action: UpdateAction) {
    switch (action.type) {
      case 'download':
        await this.#download(updater, action.version, action.decision)
        break
      case 'drop-consent':
        log.info(`v${action.version} 다운로드 동의 무효 — ${this.#describeBlock(action.reason)}`)
        break
      case 'keep-pending':
        updater.setAutoInstallOnQuit(true)
        break
      case 'cancel-pending':
        updater.setAutoInstallOnQuit(false)
        log.info(`v${action.version} 설치 보류 (종료 시 설치 해제) — ${this.#describeBlock(action.reason)}`)
        break
      case 'ask-restart':
        updater.setAutoInstallOnQuit(true)
        inBackground(this.#askForRestart(action.version, action.mandatory))
        break
      case 'install':
        log.info(`v${action.version} 설치 — 프로세스 리소스 해제 후 quitAndInstall 실행`)
        if (!updater.quitAndInstall(false, true)) this.#forgetInstaller(action.version)
    }
  }

  async #download(updater: UpdaterPort, version: string, { mandatory, forceFull }: UpdateDecision) {
    updater.setDifferentialDisabled(forceFull)
    this.#reduce({ type: 'download-started', version })
    this.#setStatus({
      phase: 'downloading',
      version,
      isMandatory: mandatory,
      error: null,
      progress: { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 },
    })
    log.info(
      forceFull
        ? `v${version} 전체 설치자 다운로드 시작 (major/버전갭)`
        : `v${version} 차분 업데이트 다운로드 시작 (.blockmap)`,
    )
    try {
      await updater.downloadUpdate()
    } catch (thrown) {
      this.#failDownload()
      log.warn(`업데이트 다운로드 실패: ${causeOf(thrown)}`)
      this.#setStatus(failureStatus(thrown))
    }
  }

  async #askForRestart(version: string, mandatory: boolean) {
    if (this.#isAskingForRestart) return
    this.#isAskingForRestart = true
    let answer: Awaited<ReturnType<UpdatePrompter['askRestart']>>
    try {
      await this.untilHandsAreFree()
      answer = await this.#deps.prompter.askRestart(version, mandatory)
    } finally {
      this.#isAskingForRestart = false
    }
    // The kill switch may have come while the question was open.
    if (answer === 'restart' || mandatory) await this.#refreshPolicy()
    const { payload } = this.#session
    if (payload?.phase !== 'downloaded' || payload.version !== version) return
    await this.#run({ type: 'restart-answered', answer })
  }

  /** After a failure the next offer is put to the user at once. */
  #failDownload() {
    if (this.#session.payload?.phase === 'downloading') this.#lastPrompt = null
    this.#reduce({ type: 'download-failed' })
  }

  /** It can only be downloaded anew, which the next check then offers. */
  #forgetInstaller(version: string) {
    this.#reduce({ type: 'download-started', version })
    this.#failDownload()
  }

  async #refreshPolicy() {
    this.#policy = await this.#deps.policySource.load()
    this.#applyChannel(resolveChannel(this.#policy.defaultChannel))
  }

  #applyChannel(channel: UpdateChannel) {
    this.#channel = channel
    this.#updater?.setChannel(channel, this.#policy.channels[channel]?.allowPrerelease ?? false)
  }

  #gateContext() {
    return {
      policy: this.#policy,
      channel: this.#channel,
      currentVersion: this.#deps.currentVersion(),
      deviceId: deviceId(),
    }
  }

  #describeBlock(reason: UpdateBlockReason): string {
    return describeBlock(reason, this.#gateContext(), this.#offeredVersion)
  }

  #reduce(event: UpdateSessionEvent) {
    this.#session = reduceUpdateSession(this.#session, event)
  }

  #setStatus(patch: Partial<UpdateStatus>) {
    this.#status = { ...this.#status, ...patch }
    this.emit('status-changed', this.getStatus())
  }

  /** An installer on its way or on disk says more than what a check found. */
  #setStatusWhileEmpty(patch: Partial<UpdateStatus>) {
    if (!this.#session.payload) this.#setStatus(patch)
  }
}

/** The updater's messages go on with headers and a stack, which belong in the log. */
function failureStatus(error: unknown): Partial<UpdateStatus> {
  const [firstLine = ''] = causeOf(error).split('\n', 1)
  return { phase: 'error', error: firstLine, reason: reasonOf(error), progress: null }
}

/** For what nobody waits for; settings that can't be written must not end it unseen. */
function inBackground(work: Promise<void>) {
  work.catch((thrown) => log.warn(`업데이트 처리 실패: ${causeOf(thrown)}`))
}

let service: UpdateService | undefined
export function getUpdateService(): UpdateService {
  service ??= new UpdateService()
  return service
}
