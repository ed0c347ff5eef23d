import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import { pcmToWav } from './wav.ts'

export interface RecordingStore {
  /** Writes "<sessionId>.wav" and answers its path; null for no audio or a failure, which never throws. */
  save(sessionId: string, pcm: Uint8Array | null | undefined): Promise<string | null>
}

interface RecordingStoreDependencies {
  resolveDir(): Promise<string>
  mkdir(folder: string): Promise<unknown>
  writeFile(path: string, bytes: Uint8Array): Promise<void>
}

const log = getLogger('RecordingStore')

/** Where dictations are recorded, for all accounts of this machine. */
export function recordingsDir(): string {
  return join(app.getPath('userData'), 'recordings')
}

export function recordingPath(sessionId: string, folder = recordingsDir()): string {
  return join(folder, `${sessionId}.wav`)
}

export function createFsRecordingStore(dependencies: Partial<RecordingStoreDependencies> = {}): RecordingStore {
  const ports: RecordingStoreDependencies = {
    resolveDir: async () => recordingsDir(),
    mkdir: (folder) => mkdir(folder, { recursive: true }),
    writeFile,
    ...dependencies,
  }
  return {
    async save(sessionId, pcm) {
      if (!pcm?.length) return null
      try {
        const folder = await ports.resolveDir()
        await ports.mkdir(folder)
        const path = recordingPath(sessionId, folder)
        // A full disk would keep the beginning of it, which no entry names.
        await ports
          .writeFile(path, pcmToWav(pcm))
          .catch((thrown) => rm(path, { force: true }).then(() => Promise.reject(thrown)))
        log.info(`Audio saved: ${path} (${Math.round(pcm.length / 1024)}KB)`)
        return path
      } catch (thrown) {
        log.warn(`Audio save failed: ${causeOf(thrown)}`)
        return null
      }
    },
  }
}
