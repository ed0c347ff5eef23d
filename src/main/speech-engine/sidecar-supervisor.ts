import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { bindToProgram, endAtOnce } from '../system/bound-process.ts'
import type { HttpClient } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { getSidecarBaseUrl, getWhisperModelsDir, type SidecarLaunch } from '../system/paths.ts'
import { OWN_GROUP } from '../system/process-tree.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { ENGINE_HEADERS, engineFetch } from './engine-key.ts'
import { findFreeLoopbackPort } from './free-port.ts'
import { pipeSidecarLogs, resolveSidecarLaunch, spawnFailureError } from './sidecar-launch.ts'

const SIDECAR_BASE_PORT = 18_765
const PORT_PROBE_ATTEMPTS = 20
const HEALTH_PROBE_TIMEOUT_MS = 2_000
/** It usually listens after a moment; one that doesn't is asked less and less often. */
const FIRST_HEALTH_INTERVAL_MS = 50
/** For the request and the exit that follows it. */
const SHUTDOWN_TIMEOUT_MS = 3_000
const EXIT_NOTICE_MS = 500
/** Between the probes under a request that takes its time. */
const PULSE_INTERVAL_MS = 5_000
/** One probe may be late because the whole machine is. */
const MISSED_PULSES = 2

type SupervisorState = 'stopped' | 'starting' | 'healthy' | 'unresponsive' | 'crashed' | 'disposed'

interface SupervisorEvents {
  healthy: [{ gpu: boolean; baseUrl: string }]
  exit: [{ code: number | null; signal: NodeJS.Signals | null; expected: boolean }]
  crashed: [{ attempt: number; maxAttempts: number; delayMs: number }]
  'gave-up': [{ error: VyraError }]
}

export interface SupervisorOptions {
  spawnProcess: typeof spawn
  http: HttpClient
  findFreePort: typeof findFreeLoopbackPort
  sleep(milliseconds: number): Promise<unknown>
  now(): number
  resolveLaunch(): Promise<SidecarLaunch>
  modelsDir(): string
  baseUrlFor(port: number): string
  basePort: number
  healthTimeoutMs: number
  healthIntervalMs: number
  maxRestarts: number
  restartBackoffMs: number
  stableUptimeMs: number
  pulseIntervalMs: number
}

const DEFAULTS: SupervisorOptions = {
  spawnProcess: spawn,
  http: engineFetch,
  findFreePort: findFreeLoopbackPort,
  sleep: (milliseconds) => delay(milliseconds, undefined, { ref: false }),
  now: steadyNow,
  resolveLaunch: resolveSidecarLaunch,
  modelsDir: getWhisperModelsDir,
  baseUrlFor: getSidecarBaseUrl,
  basePort: SIDECAR_BASE_PORT,
  healthTimeoutMs: 30_000,
  healthIntervalMs: 1_000,
  maxRestarts: 3,
  restartBackoffMs: 1_000,
  stableUptimeMs: 300_000,
  pulseIntervalMs: PULSE_INTERVAL_MS,
}

const log = getLogger('SidecarSupervisor')

/** Keeps the speech engine's process running, and gives up when it keeps crashing. */
export class SidecarSupervisor extends EventEmitter<SupervisorEvents> {
  readonly #options: SupervisorOptions
  #state: SupervisorState = 'stopped'
  #child: ChildProcess | null = null
  #childExit: Promise<void> = Promise.resolve()
  /** Until the engine says that it has its port, another user's program may have taken that. */
  #hasPort: Promise<unknown> = Promise.resolve()
  #port: number
  #startup: Promise<string> | null = null
  #pendingRestart: Promise<string> | null = null
  #restarts = 0
  #healthySince: number | null = null
  #gpu = false
  #hearsWithoutModel: boolean | undefined

  constructor(options: Partial<SupervisorOptions> = {}) {
    super()
    this.#options = { ...DEFAULTS, ...options }
    this.#port = this.#options.basePort
  }

  get state(): SupervisorState {
    return this.#state
  }

  get isHealthy(): boolean {
    return this.#state === 'healthy' && isAlive(this.#child)
  }

  get baseUrl(): string {
    return this.#options.baseUrlFor(this.#port)
  }

  get gpuAccelerated(): boolean {
    return this.#gpu
  }

  /** Whether the engine has a recogniser of its own for the time without a model; undefined until it has told. */
  get hearsWithoutModel(): boolean | undefined {
    return this.#hearsWithoutModel
  }

  get restartCount(): number {
    return this.#restarts
  }

  /** The base URL of an engine that has answered its health probe; starts it when needed. */
  async ready(): Promise<string> {
    if (this.#state === 'disposed') {
      throw new VyraError(ErrorCode.STTSidecarSpawnFailed, 'Sidecar 감독자가 이미 종료되었습니다')
    }
    if (this.isHealthy) return this.baseUrl
    return this.#pendingRestart ?? this.#startup ?? this.#beginStartup()
  }

  /**
   * A broken connection is noticed before the exit that broke it. Whoever meets one waits here, so
   * that the next request finds the restart and not the dead engine.
   */
  async noticeExit(): Promise<void> {
    await Promise.race([this.#childExit, this.#options.sleep(EXIT_NOTICE_MS)])
  }

  /**
   * Answers what the engine answers, however long that takes, as long as it lives: one that has stopped
   * altogether is replaced, at which the request fails.
   */
  async whileAlive<Answer>(request: Promise<Answer>): Promise<Answer> {
    const child = this.#child
    const answered = request.then(
      () => true,
      () => true,
    )
    for (let missed = 0; this.#child === child && missed < MISSED_PULSES; ) {
      if (await Promise.race([answered, this.#options.sleep(this.#options.pulseIntervalMs)])) return request
      missed = (await this.#readHealth().catch(() => null)) === null ? missed + 1 : 0
    }
    this.replace(child)
    return request
  }

  /** Ends an engine that doesn't do its work any more; its restart is that of one that crashed. */
  replace(child = this.#child): void {
    if (this.#child !== child || !isAlive(child) || this.#state === 'disposed') return
    log.warn('Sidecar 응답 없음 — 새로 시작합니다')
    endAtOnce(child)
  }

  /** Called once a model has loaded: an engine that gets that far is no crash loop. */
  markStable(): void {
    if (this.#state !== 'healthy') return
    this.#restarts = 0
    // Only a loaded model shows whether the graphics card takes it.
    this.#readHealth().catch(() => {})
  }

  async dispose(): Promise<void> {
    if (this.#state === 'disposed') return
    this.#setState('disposed')
    this.#pendingRestart = null
    await this.#stopChild()
  }

  #beginStartup(): Promise<string> {
    this.#setState('starting')
    const startup = this.#startUp().finally(() => {
      if (this.#startup === startup) this.#startup = null
    })
    startup.catch(() => {
      if (this.#state === 'starting') this.#setState(isAlive(this.#child) ? 'unresponsive' : 'stopped')
    })
    this.#startup = startup
    return startup
  }

  async #startUp(): Promise<string> {
    const silent = isAlive(this.#child) ? this.#child : null
    if (silent) {
      log.info('응답 없던 사이드카의 헬스를 다시 확인합니다')
    } else {
      this.#port = await this.#options.findFreePort(this.#options.basePort, PORT_PROBE_ATTEMPTS)
      const launch = await this.#options.resolveLaunch()
      this.#throwIfDisposed()
      await this.#spawnEngine(launch)
    }
    await this.#waitForHealth().catch(async (thrown) => {
      // Slow is forgiven once: what still doesn't answer then never will.
      if (silent) {
        this.replace(silent)
        await this.noticeExit()
      }
      throw thrown
    })
    this.#healthySince = this.#options.now()
    this.#setState('healthy')
    this.emit('healthy', { gpu: this.#gpu, baseUrl: this.baseUrl })
    return this.baseUrl
  }

  #spawnEngine(launch: SidecarLaunch): Promise<void> {
    const args = [...launch.args, '--port', String(this.#port), '--models-dir', this.#options.modelsDir()]
    log.info(`Sidecar 시작(${launch.source}): ${launch.command} ${args.join(' ')}`)
    const child = this.#options.spawnProcess(launch.command, args, {
      ...OWN_GROUP,
      stdio: ['pipe', 'pipe', 'pipe'],
      env: {
        ...process.env,
        PYTHONIOENCODING: 'utf-8',
        PYTHONUTF8: '1',
        SPEECH_ENGINE_KEY: ENGINE_HEADERS['X-Engine-Key'],
      },
      windowsHide: true,
    })
    this.#child = child
    this.#healthySince = null
    bindToProgram(child)
    pipeSidecarLogs(child)
    // Its first words, which come by a pipe that nobody else holds.
    this.#hasPort = new Promise((resolve) => child.stdout?.once('data', resolve))
    child.stdin?.on('error', () => {})
    this.#childExit = new Promise((resolve) => {
      child.once('exit', (code, signal) => {
        this.#onExit(child, code, signal)
        resolve()
      })
    })
    return new Promise((resolve, reject) => {
      child.once('spawn', resolve)
      child.on('error', (error) => {
        log.error(`Sidecar 프로세스 에러: ${error.message}`)
        if (child.pid !== undefined) return
        if (this.#child === child) this.#child = null
        reject(spawnFailureError(error, launch))
      })
    })
  }

  async #waitForHealth(): Promise<void> {
    const { now, sleep, healthTimeoutMs, healthIntervalMs } = this.#options
    const child = this.#child
    const childExit = this.#childExit
    const began = now()
    // An exit ends the wait at once: the restart that follows it must not join this startup.
    await Promise.race([this.#hasPort, childExit, sleep(healthTimeoutMs)])
    for (let interval = FIRST_HEALTH_INTERVAL_MS; now() - began < healthTimeoutMs; interval *= 2) {
      this.#throwIfDisposed()
      if (this.#child !== child || !isAlive(child)) {
        throw new VyraError(
          ErrorCode.STTSidecarSpawnFailed,
          'Sidecar process exited during startup — check Python environment/dependencies',
        )
      }
      try {
        const status = await this.#readHealth()
        if (status !== null) {
          log.info(`Sidecar 헬스체크 성공: status=${status}, gpu=${this.#gpu}`)
          return
        }
      } catch {
        // Too busy yet.
      }
      await Promise.race([sleep(Math.min(interval, healthIntervalMs)), childExit])
    }
    throw new VyraError(ErrorCode.STTSidecarCommunicationFailed, `Sidecar 헬스체크 타임아웃 (${healthTimeoutMs}ms)`)
  }

  /** Null from an engine that isn't well. */
  async #readHealth(): Promise<unknown> {
    const signal = AbortSignal.timeout(HEALTH_PROBE_TIMEOUT_MS)
    const reply = await this.#options.http(`${this.baseUrl}/health`, { signal })
    if (!reply.ok) return null
    const health = (await reply.json()) as { status?: unknown; gpu?: unknown; built_in?: unknown }
    this.#gpu = health.gpu === true
    this.#hearsWithoutModel = health.built_in === true
    return health.status ?? ''
  }

  #onExit(child: ChildProcess, code: number | null, signal: NodeJS.Signals | null): void {
    log.info(`Sidecar 프로세스 종료: code=${code}, signal=${signal}`)
    if (this.#child !== child) return
    this.#child = null
    const healthySince = this.#healthySince
    this.#healthySince = null
    const expected = this.#state === 'disposed'
    if (!expected) this.#setState('crashed')
    this.emit('exit', { code, signal, expected })
    if (!expected) this.#scheduleRestart(healthySince)
  }

  #scheduleRestart(healthySince: number | null): void {
    const { now, sleep, stableUptimeMs, maxRestarts, restartBackoffMs } = this.#options
    if (healthySince !== null && now() - healthySince >= stableUptimeMs) this.#restarts = 0
    const attempt = ++this.#restarts
    log.warn(`Sidecar crash 감지, 재시작 시도 ${attempt}/${maxRestarts}`)
    if (attempt > maxRestarts) {
      this.#setState('stopped')
      const error = new VyraError(ErrorCode.STTSidecarCrashed, `Sidecar가 ${maxRestarts}회 crash 후 재시작 포기`)
      this.emit('gave-up', { error })
      return
    }
    const delayMs = restartBackoffMs * attempt
    const restart = sleep(delayMs).then(() => {
      if (this.#pendingRestart === restart) this.#pendingRestart = null
      if (this.#state === 'disposed') {
        throw new VyraError(ErrorCode.STTTranscriptionCancelled, '서비스 종료로 재시작 취소')
      }
      return this.ready()
    })
    restart.catch((thrown) => log.error(`Sidecar 재시작 실패: ${causeOf(thrown)}`))
    this.#pendingRestart = restart
    this.emit('crashed', { attempt, maxAttempts: maxRestarts, delayMs })
  }

  async #stopChild(): Promise<void> {
    const child = this.#child
    if (!isAlive(child)) {
      this.#child = null
      return
    }
    log.info('Sidecar 종료 요청')
    const deadline = AbortSignal.timeout(SHUTDOWN_TIMEOUT_MS)
    try {
      const reply = await this.#options.http(`${this.baseUrl}/shutdown`, { method: 'POST', signal: deadline })
      await reply.body?.cancel()
      await Promise.race([this.#childExit, once(deadline, 'abort')])
    } catch {
      // An engine that can't answer is killed.
    }
    if (isAlive(child)) {
      log.warn('Sidecar graceful shutdown 실패, SIGKILL 전송')
      endAtOnce(child)
    }
    this.#child = null
  }

  #throwIfDisposed(): void {
    if (this.#state !== 'disposed') return
    throw new VyraError(ErrorCode.STTTranscriptionCancelled, '서비스 종료로 사이드카 기동 취소')
  }

  #setState(state: SupervisorState): void {
    log.debug(`SidecarState: ${this.#state} -> ${state}`)
    this.#state = state
  }
}

function isAlive(child: ChildProcess | null): child is ChildProcess {
  return child !== null && child.exitCode === null && child.signalCode === null
}
