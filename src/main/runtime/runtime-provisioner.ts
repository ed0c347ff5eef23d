import { EventEmitter } from 'node:events'
import { createReadStream, createWriteStream, existsSync, statSync } from 'node:fs'
import { mkdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { app } from 'electron'
import { causeOf, ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import {
  RUNTIME_COMPONENTS,
  type RuntimeComponent,
  type RuntimeComponentStatus,
  type RuntimeProgressEvent,
} from '../../shared/speech/types.ts'
import { RUNTIME_FEED_URL, RUNTIME_INDEX_FILENAME } from '../../shared/updates/update-feed.ts'
import { type HttpClient, patientFetch } from '../system/http-client.ts'
import { getLogger } from '../system/logger.ts'
import { installArchive } from './runtime-archive.ts'
import { runtimeFailure } from './runtime-failure.ts'
import {
  isRuntimeIndexRejected,
  isRuntimeVersionSatisfied,
  parseRuntimeIndex,
  RUNTIME_MIN_VERSION,
  type RuntimeIndexEntry,
} from './runtime-index.ts'
import { downloadPart, sha256File } from './runtime-part-download.ts'

const VERSION_MARKER = '.runtime-version'
const INDEX_TIMEOUT_MS = 30_000

interface ProvisionerDependencies {
  userDataDir(): string
  fetchImpl: HttpClient
  feedUrl: string
  platform: string
  arch: string
  stallTimeoutMs: number
  partAttempts: number
  retryPauseMs?: number
}

interface ProvisionerEvents {
  progress: [RuntimeProgressEvent]
  error: [unknown]
}

const log = getLogger('RuntimeProvisioner')

/** Keeps the downloaded programs in the per-user data folder, at or above the version that is needed. */
export class RuntimeProvisioner extends EventEmitter<ProvisionerEvents> {
  readonly #dependencies: ProvisionerDependencies
  readonly #inFlight = new Map<RuntimeComponent, Promise<string>>()

  constructor(dependencies: Partial<ProvisionerDependencies> = {}) {
    super()
    this.#dependencies = {
      userDataDir: () => app.getPath('userData'),
      fetchImpl: patientFetch,
      feedUrl: RUNTIME_FEED_URL,
      platform: process.platform,
      arch: process.arch,
      stallTimeoutMs: 60_000,
      partAttempts: 3,
      ...dependencies,
    }
    this.on('error', () => {})
  }

  componentDir(component: RuntimeComponent): string {
    return join(this.#runtimeRoot(), component)
  }

  binaryPath(component: RuntimeComponent): string {
    return join(this.componentDir(component), this.#programName(component))
  }

  isInstalled(component: RuntimeComponent): boolean {
    return this.#holdsRequiredFiles(component, this.componentDir(component))
  }

  getStatus(): RuntimeComponentStatus[] {
    return RUNTIME_COMPONENTS.map((component) => {
      const path = this.binaryPath(component)
      const sizeBytes = statSync(path, { throwIfNoEntry: false })?.size ?? 0
      return { component, installed: this.isInstalled(component), path, sizeBytes }
    })
  }

  /** Answers the component's program, after installing it where it is missing, outdated or `force` is set. */
  async ensure(component: RuntimeComponent, { force = false }: { force?: boolean } = {}): Promise<string> {
    if (!force && this.isInstalled(component) && (await this.#isCurrent(component))) return this.binaryPath(component)
    let task = this.#inFlight.get(component)
    if (task) {
      log.debug(`런타임 설치 진행 중 — 기존 작업에 합류: ${component}`)
    } else {
      task = this.#install(component).finally(() => this.#inFlight.delete(component))
      this.#inFlight.set(component, task)
    }
    try {
      return await task
    } catch (thrown) {
      // Only what needs the newer component fails then; the rest goes on with the installed one.
      if (force || !isRuntimeIndexRejected(thrown, 'feed-outdated') || !this.isInstalled(component)) throw thrown
      log.warn(`런타임 feed가 최소 버전보다 낮아 설치된 ${component} 엔진을 계속 사용합니다 — ${thrown.message}`)
      return this.binaryPath(component)
    }
  }

  async #isCurrent(component: RuntimeComponent): Promise<boolean> {
    const minimum = RUNTIME_MIN_VERSION[component]
    if (minimum === null) return true
    const version = await readFile(join(this.componentDir(component), VERSION_MARKER), 'utf8').catch(() => null)
    return isRuntimeVersionSatisfied(version, minimum)
  }

  async #install(component: RuntimeComponent): Promise<string> {
    const began = Date.now()
    const downloadDir = join(this.#runtimeRoot(), `.download-${component}`)
    log.info(`런타임 설치 시작: ${component}`)
    this.#report(component, 'index')
    try {
      const { platform, arch } = this.#dependencies
      const index = parseRuntimeIndex(await this.#fetchIndex(component), component, undefined, { platform, arch })
      await rm(downloadDir, { recursive: true, force: true })
      await mkdir(downloadDir, { recursive: true })
      const archivePath = await this.#downloadArchive(component, index.entry, downloadDir)
      const { totalSize } = index.entry
      const whole = { percent: 100, downloadedBytes: totalSize, totalBytes: totalSize }
      this.#report(component, 'extracting', whole)
      await installArchive({
        archivePath,
        targetDir: this.componentDir(component),
        verify: (folder) => this.#holdsRequiredFiles(component, folder),
        marker: { fileName: VERSION_MARKER, content: index.version },
      })
      this.#report(component, 'done', whole)
      const mebibytes = (totalSize / 1_048_576).toFixed(1)
      log.info(`런타임 설치 완료: ${component} (${mebibytes}MiB, ${Date.now() - began}ms)`)
      return this.binaryPath(component)
    } catch (thrown) {
      log.error(`런타임 설치 실패: ${component} — ${causeOf(thrown)}`)
      throw wrapError(thrown, ErrorCode.STTSidecarSpawnFailed, `런타임 설치 실패(${component})`)
    } finally {
      await rm(downloadDir, { recursive: true, force: true }).catch(() => {})
    }
  }

  async #fetchIndex(component: RuntimeComponent): Promise<unknown> {
    const { feedUrl, fetchImpl } = this.#dependencies
    if (!feedUrl) {
      const message = '런타임 feed가 설정되지 않았습니다 (자동 업데이트 비활성 상태)'
      throw new VyraError(ErrorCode.ConfigReadFailed, message).because(
        component === 'sidecar' ? 'zared.error.engineMissing' : 'error.ffmpegMissing',
      )
    }
    const url = `${feedUrl}/${RUNTIME_INDEX_FILENAME}`
    const reply = await fetchImpl(url, { signal: AbortSignal.timeout(INDEX_TIMEOUT_MS) })
    if (!reply.ok) {
      throw new VyraError(
        ErrorCode.ConfigReadFailed,
        `런타임 인덱스를 받을 수 없습니다 (HTTP ${reply.status}): ${url}`,
      ).because('error.serverFailed')
    }
    return reply.json()
  }

  async #downloadArchive(
    component: RuntimeComponent,
    { archive, sha256, totalSize, parts }: RuntimeIndexEntry,
    folder: string,
  ): Promise<string> {
    const { fetchImpl, stallTimeoutMs, partAttempts: attempts, retryPauseMs } = this.#dependencies
    const expected = parts.reduce((sum, part) => sum + part.size, 0)
    const total = totalSize || expected
    const began = Date.now()
    let downloaded = 0
    for (const part of parts) {
      downloaded += await downloadPart(part, join(folder, part.name), {
        fetchImpl,
        stallTimeoutMs,
        attempts,
        retryPauseMs,
        onAttemptFailed: (message, attempt, of) =>
          log.warn(`런타임 부품 다운로드 실패 (${part.name}, ${attempt}/${of}): ${message}`),
      })
      const percent = total === 0 ? 0 : Math.min(100, Math.round((downloaded * 100) / total))
      const bytesPerSecond = Math.round(downloaded / Math.max(0.001, (Date.now() - began) / 1000))
      this.#report(component, 'downloading', {
        percent,
        downloadedBytes: downloaded,
        totalBytes: total,
        bytesPerSecond,
      })
    }

    const archivePath = join(folder, archive)
    for (const part of parts) {
      const path = join(folder, part.name)
      await pipeline(createReadStream(path), createWriteStream(archivePath, { flags: 'a' }))
      await rm(path)
    }
    const { size } = await stat(archivePath)
    if (size !== expected) {
      throw runtimeFailure(`런타임 아카이브 크기 불일치 (${component}: ${size} != ${expected})`)
    }
    const actual = await sha256File(archivePath)
    if (actual !== sha256) throw runtimeFailure(`런타임 아카이브 해시 불일치 (${component}: ${actual} != ${sha256})`)
    return archivePath
  }

  #report(
    component: RuntimeComponent,
    phase: RuntimeProgressEvent['phase'],
    progress: Partial<RuntimeProgressEvent> = {},
  ): void {
    const begun = { percent: 0, downloadedBytes: 0, totalBytes: 0, bytesPerSecond: 0 }
    this.emit('progress', { component, phase, ...begun, ...progress })
  }

  #holdsRequiredFiles(component: RuntimeComponent, folder: string): boolean {
    if (!existsSync(join(folder, this.#programName(component)))) return false
    return component !== 'sidecar' || existsSync(join(folder, '_internal'))
  }

  #programName(component: RuntimeComponent): string {
    return this.#dependencies.platform === 'win32' ? `${component}.exe` : component
  }

  #runtimeRoot(): string {
    return join(this.#dependencies.userDataDir(), 'runtime')
  }
}

let provisioner: RuntimeProvisioner | undefined

export function getRuntimeProvisioner(): RuntimeProvisioner {
  provisioner ??= new RuntimeProvisioner()
  return provisioner
}
