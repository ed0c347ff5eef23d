import { createRequire } from 'node:module'
import { app, autoUpdater } from 'electron'
import type { MacUpdater } from 'electron-updater'
import { causeOf } from '../../shared/errors.ts'
import { UPDATE_FEED_URL } from '../../shared/updates/update-feed.ts'
import type { UpdateDownloadProgress } from '../../shared/updates/update-status.ts'
import type { UpdateChannel } from '../../shared/updates/version-order.ts'
import { getLogger } from '../system/logger.ts'
import { setIsQuitting } from '../system/run-state.ts'
import { detectInstallKind, probeInstall } from './install-kind.ts'
import { installManifestVerifier } from './manifest-verifier.ts'
import { createWindowsUpdater } from './windows-updater.ts'

const log = getLogger('UpdateService')

export interface UpdateAvailableInfo {
  version: string
  releaseNotes?: unknown
}

export interface UpdaterHandlers {
  onChecking(): void
  onAvailable(info: UpdateAvailableInfo): void
  onNotAvailable(version: string): void
  onProgress(progress: UpdateDownloadProgress): void
  onDownloaded(version: string): void
  onError(error: unknown): void
}

export interface UpdaterPort {
  /** The outcome arrives through the handlers. */
  checkForUpdates(): Promise<unknown>
  /** Downloads what was offered last. */
  downloadUpdate(): Promise<unknown>
  /** Answers false when the installer is gone or no longer the one that was checked. */
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): boolean
  setChannel(channel: UpdateChannel, allowPrerelease: boolean): void
  setDifferentialDisabled(disabled: boolean): void
  setAutoInstallOnQuit(enabled: boolean): void
}

/** Answers nothing when this copy can't update itself. */
export function createShellUpdater(handlers: UpdaterHandlers): UpdaterPort | undefined {
  if (!canUpdateItself()) return undefined

  let offeredVersion: string | undefined
  /** A check that ends during a download must not change what the download is compared with. */
  let wantedVersion: string | undefined
  let updater: MacUpdater | ReturnType<typeof createWindowsUpdater>
  try {
    // Loaded here, as most copies on other systems never need it.
    const library: typeof import('electron-updater') = createRequire(import.meta.url)('electron-updater')
    updater = process.platform === 'win32' ? createWindowsUpdater(library) : new library.MacUpdater()
  } catch (thrown) {
    log.warn(`electron-updater 로드 실패 — 자동 업데이트 비활성: ${causeOf(thrown)}`)
    return undefined
  }
  if (process.platform === 'win32' && !installManifestVerifier(updater, () => wantedVersion)) {
    log.error('업데이터에 설치 파일 검증 훅이 없음 — 자동 업데이트 비활성')
    return undefined
  }
  // The system's own updater closes the windows before it quits, and a window that is closed hides to the tray.
  if (process.platform === 'darwin') autoUpdater.on('before-quit-for-update', () => setIsQuitting(true))

  updater.logger = {
    info: (message) => log.info(String(message)),
    warn: (message) => log.warn(String(message)),
    error: (message) => log.error(String(message)),
    debug: (message) => log.debug(message),
  }
  updater.setFeedURL({ provider: 'generic', url: UPDATE_FEED_URL })
  updater.autoDownload = false
  updater.autoInstallOnAppQuit = true

  // A proxy's password isn't known here. Without an answer the request would wait for it, and an empty one is tried 32
  // times, which proxies take for an attack.
  updater.on('login', (_proxy, answer) => (answer as () => void)())
  updater.on('checking-for-update', () => handlers.onChecking())
  updater.on('update-available', (info) => {
    offeredVersion = info.version
    handlers.onAvailable(info)
  })
  updater.on('update-not-available', ({ version }) => handlers.onNotAvailable(version))
  updater.on('download-progress', ({ percent, bytesPerSecond, transferred, total }) =>
    handlers.onProgress({ percent, bytesPerSecond, transferred, total }),
  )
  updater.on('update-downloaded', ({ version }) => handlers.onDownloaded(version))
  updater.on('error', (error) => handlers.onError(error))

  return {
    checkForUpdates: () => updater.checkForUpdates(),
    downloadUpdate: () => {
      wantedVersion = offeredVersion
      return updater.downloadUpdate()
    },
    quitAndInstall: (isSilent, isForceRunAfter) => updater.quitAndInstall(isSilent, isForceRunAfter) !== false,
    setChannel: (channel, allowPrerelease) => {
      updater.channel = channel
      updater.allowPrerelease = allowPrerelease
      // Choosing a channel allows older versions.
      updater.allowDowngrade = false
    },
    setDifferentialDisabled: (disabled) => {
      updater.disableDifferentialDownload = disabled
    },
    setAutoInstallOnQuit: (enabled) => {
      updater.autoInstallOnAppQuit = enabled
    },
  }
}

function canUpdateItself(): boolean {
  const { platform } = process
  if (!app.isPackaged) {
    log.info('dev 실행 — 자동 업데이트 비활성')
    return false
  }
  if (platform !== 'win32' && platform !== 'darwin') {
    log.info(`플랫폼 ${platform} — 자동 업데이트 미지원`)
    return false
  }
  const { kind, reason } = detectInstallKind(probeInstall())
  if (kind === 'portable') {
    log.info(`휴대용 설치본(${reason}) — 내장 자동 업데이트 비활성 (Scoop/설치 스크립트로 업데이트)`)
    return false
  }
  if (!UPDATE_FEED_URL) log.info('업데이트 feed 주소 없음 — 자동 업데이트 비활성')
  return UPDATE_FEED_URL !== ''
}
