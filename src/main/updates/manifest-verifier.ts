import { versionedManifestUrl } from '../../shared/updates/update-feed.ts'
import { getLogger } from '../system/logger.ts'
import { verifyDownloadedUpdate } from './update-signature.ts'

const MANIFEST_FETCH_TIMEOUT_MS = 15_000
const log = getLogger('UpdateService')

/** The library's place for a check of our own; it answers why an installer is refused. */
interface VerifyingUpdater {
  verifyUpdateCodeSignature: (publisherNames: string[], installerPath: string) => Promise<string | null>
}

/** Answers false, and changes nothing, when the updater has no place for the check. */
export function installManifestVerifier(updater: object, offeredVersion: () => string | undefined): boolean {
  if (!('verifyUpdateCodeSignature' in updater)) return false
  const verifying = updater as VerifyingUpdater
  verifying.verifyUpdateCodeSignature = async (_publisherNames, installerPath) => {
    const version = offeredVersion()
    if (!version) return '받으려던 버전을 알 수 없음'
    const manifestUrl = versionedManifestUrl(version)
    const reason = await verifyDownloadedUpdate({ version, installerPath, manifestUrl, fetchText })
    if (reason) log.error(`업데이트 v${version} 설치 거부 — ${reason}`)
    else log.info(`업데이트 v${version} 서명 확인 완료`)
    return reason ?? null
  }
  return true
}

async function fetchText(url: string): Promise<string> {
  const response = await fetch(url, { cache: 'no-store', signal: AbortSignal.timeout(MANIFEST_FETCH_TIMEOUT_MS) })
  if (!response.ok) throw new Error(`HTTP ${response.status} ${url}`)
  // Unlike text(), this keeps a byte order mark: the signature covers every byte.
  return Buffer.from(await response.arrayBuffer()).toString()
}
