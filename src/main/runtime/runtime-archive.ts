import { existsSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { causeOf, ErrorCode, errorFrom } from '../../shared/errors.ts'
import { isBusy } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { runtimeFailure } from './runtime-failure.ts'
import { getRuntimeFileHolders, type Reacquire } from './runtime-file-holders.ts'

interface InstallArchiveOptions {
  archivePath: string
  targetDir: string
  /** Whether a folder holds everything that the component needs. */
  verify(folder: string): boolean
  marker?: { fileName: string; content: string }
  /** Makes running users let go of the target; answers how they take it up again. */
  release?(folder: string): Promise<Reacquire>
  swapRetry?: { attempts: number; delayMs: number }
}

/** Unpacks beside the target and swaps the folders, so that nothing half-installed is ever in place. */
export async function installArchive({
  archivePath,
  targetDir,
  verify,
  marker,
  release = (folder) => getRuntimeFileHolders().releaseUnder(folder),
  swapRetry = { attempts: 5, delayMs: 200 },
}: InstallArchiveOptions): Promise<void> {
  const staging = `${targetDir}.staging`
  await rm(staging, { recursive: true, force: true })
  await mkdir(staging, { recursive: true })
  // Only now: it takes longer to load than all else here.
  const { extract } = await import('tar')
  try {
    await extract({ file: archivePath, cwd: staging, strict: true, filter: staysInside })
    if (!verify(staging)) throw runtimeFailure(`런타임 아카이브를 풀었지만 필수 파일이 없습니다: ${archivePath}`)
    if (marker) await writeFile(join(staging, marker.fileName), marker.content)
    const reacquire = await release(targetDir).catch((thrown) => {
      throw errorFrom(thrown, ErrorCode.STTSidecarSpawnFailed, '실행 중인 런타임을 멈출 수 없어 교체하지 못했습니다')
    })
    try {
      await swapIntoPlace(staging, targetDir, swapRetry)
    } finally {
      await reacquire().catch((thrown) => {
        getLogger('InstallArchive').warn(`런타임 교체 뒤 사용자를 다시 시작하지 못했습니다: ${causeOf(thrown)}`)
      })
    }
  } finally {
    // A refused archive leaves files that are still being written; those keep a folder from going at first.
    await rm(staging, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  }
}

async function swapIntoPlace(staging: string, target: string, retry: { attempts: number; delayMs: number }) {
  const backup = `${target}.old`
  await rm(backup, { recursive: true, force: true })
  const replaces = existsSync(target)
  if (replaces) {
    await renameWhenFree(target, backup, retry).catch((thrown) => {
      throw errorFrom(
        thrown,
        ErrorCode.STTSidecarSpawnFailed,
        '기존 런타임을 교체할 수 없습니다 (사용 중일 수 있습니다)',
      )
    })
  }
  await renameWhenFree(staging, target, retry).catch(async (thrown) => {
    if (replaces) await rename(backup, target).catch(() => {})
    throw errorFrom(thrown, ErrorCode.STTSidecarSpawnFailed, '새 런타임을 제자리에 둘 수 없습니다')
  })
  await rm(backup, { recursive: true, force: true }).catch(() => {})
}

async function renameWhenFree(from: string, to: string, { attempts, delayMs }: { attempts: number; delayMs: number }) {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (thrown) {
      if (!isBusy(thrown) || attempt >= attempts) throw thrown
      await delay(delayMs)
    }
  }
}

function staysInside(path: string): boolean {
  return !path.replaceAll('\\', '/').split('/').includes('..')
}
