import { createHash } from 'node:crypto'
import { closeSync, openSync, readSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { app } from 'electron'
import type { UpdateDownloadedEvent } from 'electron-updater'
import { causeOf, ErrorCode, VyraError } from '../../shared/errors.ts'
import { sha512Base64OfFile } from './update-signature.ts'

/**
 * The library asks its signature check only where the package names a publisher, never for an
 * installer that it finds in its cache, and it starts the installer before the program has ended.
 * Here every installer is checked before anyone hears of it and compared once more when it is about
 * to run, and it runs after the program has saved everything.
 */
export function createWindowsUpdater({ NsisUpdater }: typeof import('electron-updater')) {
  class WindowsUpdater extends NsisUpdater {
    #check: Promise<Error | undefined> | undefined
    #signedInstaller: { path: string; sha512: string } | undefined
    #restart: { isSilent: boolean; isForceRunAfter: boolean } | undefined

    constructor() {
      super()
      this.disableWebInstaller = true
      app.once('quit', (_event, exitCode) => {
        if (exitCode !== 0 || !this.#signedInstaller) return
        if (this.#restart) this.install(this.#restart.isSilent, this.#restart.isForceRunAfter)
        else if (this.autoInstallOnAppQuit) this.install(true, false)
      })
    }

    override async downloadUpdate(...values: Parameters<InstanceType<typeof NsisUpdater>['downloadUpdate']>) {
      this.#signedInstaller = undefined
      this.#check = undefined
      const files = await super.downloadUpdate(...values)
      const refusal = await this.#check
      if (refusal) throw refusal
      return files
    }

    override quitAndInstall(isSilent = false, isForceRunAfter = false): boolean {
      if (this.#isRefused()) return false
      this.#restart = { isSilent, isForceRunAfter }
      app.quit()
      return true
    }

    override install(isSilent?: boolean, isForceRunAfter?: boolean): boolean {
      return !this.#isRefused() && super.install(isSilent, isForceRunAfter)
    }

    protected override dispatchUpdateDownloaded(event: UpdateDownloadedEvent) {
      this.#check = this.#checkInstaller(event)
    }

    /** The quit is followed above. */
    protected override addQuitHandler() {}

    async #checkInstaller(event: UpdateDownloadedEvent): Promise<Error | undefined> {
      const path = event.downloadedFile
      try {
        // The manifest's signature covers the installer alone.
        if (this.downloadedUpdateHelper?.packageFile) throw refused('The installer comes with an unsigned package')
        // Before the check: a file that is exchanged during it then differs when it is about to run.
        const sha512 = await sha512Base64OfFile(path)
        const reason = await this.verifyUpdateCodeSignature([], path)
        if (reason) throw refused(reason)
        this.#signedInstaller = { path, sha512 }
      } catch (thrown) {
        await rm(path, { force: true }).catch((failure) => this._logger.warn(causeOf(failure)))
        const refusal = thrown instanceof Error ? thrown : new Error(causeOf(thrown))
        this.dispatchError(refusal)
        return refusal
      }
      super.dispatchUpdateDownloaded(event)
      return undefined
    }

    #isRefused(): boolean {
      const problem = this.#problemOfInstaller()
      if (!problem) return false
      // Left in the cache it would be found again instead of a good one.
      try {
        if (this.installerPath) rmSync(this.installerPath, { force: true })
      } catch (thrown) {
        this._logger.warn(causeOf(thrown))
      }
      this.dispatchError(refused(problem))
      return true
    }

    #problemOfInstaller(): string | undefined {
      const signed = this.#signedInstaller
      if (!signed || signed.path !== this.installerPath) return 'No installer with a verified signature'
      try {
        if (sha512Base64OfFileNow(signed.path) === signed.sha512) return undefined
        return 'The installer has changed since its signature was verified'
      } catch (thrown) {
        return causeOf(thrown)
      }
    }
  }
  return new WindowsUpdater()
}

function refused(message: string): VyraError {
  return new VyraError(ErrorCode.AppUpdateFailed, message).because('update.error.refused')
}

/** Nothing can be awaited while the program ends. */
function sha512Base64OfFileNow(path: string): string {
  const hash = createHash('sha512')
  const chunk = Buffer.allocUnsafe(1024 * 1024)
  const file = openSync(path, 'r')
  try {
    for (let length = readSync(file, chunk); length > 0; length = readSync(file, chunk)) {
      hash.update(chunk.subarray(0, length))
    }
  } finally {
    closeSync(file)
  }
  return hash.digest('base64')
}
