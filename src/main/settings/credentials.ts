import { safeStorage } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { getLogger } from '../system/logger.ts'
import type { ConfigDocument } from './config-store.ts'

const log = getLogger('ConfigService')

const CREDENTIAL_KEYS = ['authToken']

/** How a credential stands in the file; a text in its place is one from before encryption. */
interface SealedCredential {
  encrypted: string
}

/**
 * Keeps credentials encrypted for the user's login in the file and in plain text only in memory.
 * Where the machine offers no such encryption, a credential lasts for this run alone.
 */
export function createCredentialSeal() {
  /** What the file holds for a credential, so that unchanged ones are not encrypted again at each write. */
  const known = new Map<string, { plain: string; sealed: SealedCredential }>()
  const warned = new Set<string>()

  function warnOnce(place: string, message: string) {
    if (!warned.has(place)) log.warn(`${message}: ${place}`)
    warned.add(place)
  }

  function open(value: unknown, place: string): unknown {
    if (!isSealed(value)) return value
    let plain = ''
    try {
      plain = safeStorage.decryptString(Buffer.from(value.encrypted, 'base64'))
    } catch (thrown) {
      // Kept as it is in the file: the login's key store may answer again at the next start.
      log.warn(`A stored credential cannot be decrypted now: ${place} (${causeOf(thrown)})`)
    }
    known.set(place, { plain, sealed: value })
    return plain
  }

  function seal(plain: unknown, place: string): unknown {
    const before = known.get(place)
    if (before && before.plain === plain) return before.sealed
    if (typeof plain !== 'string' || plain === '') return plain
    if (!safeStorage.isEncryptionAvailable()) {
      warnOnce(place, 'No login-bound encryption on this machine; a credential is kept for this run only')
      return ''
    }
    const sealed = { encrypted: safeStorage.encryptString(plain).toString('base64') }
    known.set(place, { plain, sealed })
    return sealed
  }

  return {
    open: (stored: ConfigDocument) => mapCredentials(stored, open),
    seal: (plain: ConfigDocument) => mapCredentials(plain, seal),
  }
}

function mapCredentials(document: ConfigDocument, change: (value: unknown, place: string) => unknown): ConfigDocument {
  const mapped = { ...document }
  for (const key of CREDENTIAL_KEYS) {
    if (Object.hasOwn(mapped, key)) mapped[key] = change(mapped[key], key)
  }
  const { sttProviderConfigs } = mapped
  if (isRecord(sttProviderConfigs)) {
    mapped.sttProviderConfigs = Object.fromEntries(
      Object.entries(sttProviderConfigs).map(([provider, config]) => [
        provider,
        isRecord(config) && Object.hasOwn(config, 'apiKey')
          ? { ...config, apiKey: change(config.apiKey, `sttProviderConfigs.${provider}.apiKey`) }
          : config,
      ]),
    )
  }
  return mapped
}

function isSealed(value: unknown): value is SealedCredential {
  return isRecord(value) && typeof value.encrypted === 'string'
}
