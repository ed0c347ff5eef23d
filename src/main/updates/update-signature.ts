import { createHash, createPublicKey, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'
import { causeOf } from '../../shared/errors.ts'
import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'

/** Taken from the build only: no setting, argument or variable can replace it. */
const UPDATE_SIGNING_PUBLIC_KEY: string = SERVICE_ADDRESSES.updateSigningKey
const UPDATE_SIGNATURE_SUFFIX = '.sig'
const ED25519_SIGNATURE_BYTES = 64

interface SignedManifest {
  version: string
  sha512: string
}

interface DownloadVerificationInput {
  /** The version that was offered. */
  version: string
  installerPath: string
  manifestUrl: string
  fetchText: (url: string) => Promise<string>
  publicKeyPem?: string
  hashFile?: (path: string) => Promise<string>
}

/** Nothing is read from a manifest before its signature has been verified. */
export function readSignedManifest({
  manifest,
  signature,
  publicKeyPem = UPDATE_SIGNING_PUBLIC_KEY,
}: {
  manifest: string
  signature: string
  publicKeyPem?: string
}): SignedManifest | undefined {
  const bytes = Buffer.from(signature.trim(), 'base64')
  if (bytes.length !== ED25519_SIGNATURE_BYTES) return undefined
  try {
    const key = createPublicKey(publicKeyPem)
    // The signature's own algorithm follows from the key: another kind of key would mean another check.
    if (key.asymmetricKeyType !== 'ed25519' || !verify(null, Buffer.from(manifest), key, bytes)) return undefined
  } catch {
    return undefined
  }
  const version = readTopLevelValue(manifest, 'version')
  const sha512 = readTopLevelValue(manifest, 'sha512')
  return version && sha512 ? { version, sha512 } : undefined
}

/** Answers why the installer is refused, or nothing when it is the one that the publisher signed. */
export async function verifyDownloadedUpdate({
  version,
  installerPath,
  manifestUrl,
  fetchText,
  publicKeyPem,
  hashFile = sha512Base64OfFile,
}: DownloadVerificationInput): Promise<string | undefined> {
  let texts: [string, string]
  try {
    texts = await Promise.all([fetchText(manifestUrl), fetchText(manifestUrl + UPDATE_SIGNATURE_SUFFIX)])
  } catch (thrown) {
    return `서명된 업데이트 메타데이터를 받지 못함: ${causeOf(thrown)}`
  }
  const [manifest, signature] = texts
  const signed = readSignedManifest({ manifest, signature, publicKeyPem })
  if (!signed) return 'latest.yml 서명이 유효하지 않음'
  if (signed.version !== version) return `서명된 버전(${signed.version})이 받은 버전(${version})과 다름`
  if ((await hashFile(installerPath)) !== signed.sha512) return '설치 파일 sha512 가 서명된 latest.yml 과 다름'
  return undefined
}

export async function sha512Base64OfFile(path: string): Promise<string> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path, { highWaterMark: 1024 * 1024 }), hash)
  return hash.digest('base64')
}

function readTopLevelValue(manifest: string, key: string): string | undefined {
  return new RegExp(`^${key}:[ \\t]*(["']?)([^\\s"']+)\\1[ \\t]*\\r?$`, 'm').exec(manifest)?.[2]
}
