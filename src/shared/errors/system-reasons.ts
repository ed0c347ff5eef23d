import type { TextKey } from '../texts/text-key.ts'

/** How the operating system, the database and the HTTP client name what a person can do something about. */
const REASON_BY_CODE: Record<string, TextKey | undefined> = {
  ENOSPC: 'error.diskFull',
  EDQUOT: 'error.diskFull',
  SQLITE_FULL: 'error.diskFull',
  // As of a drive that was pulled out.
  EIO: 'error.diskFails',
  SQLITE_IOERR: 'error.diskFails',
  EACCES: 'error.noAccess',
  EPERM: 'error.noAccess',
  EROFS: 'error.noAccess',
  SQLITE_READONLY: 'error.noAccess',
  SQLITE_CANTOPEN: 'error.noAccess',
  SQLITE_BUSY: 'error.dataBusy',
  SQLITE_LOCKED: 'error.dataBusy',
  ENOENT: 'error.fileMissing',
  EBUSY: 'error.fileBusy',
  ETXTBSY: 'error.fileBusy',
  ECONNREFUSED: 'error.offline',
  ENOTFOUND: 'error.offline',
  EAI_AGAIN: 'error.offline',
  ENETDOWN: 'error.offline',
  ENETUNREACH: 'error.offline',
  EHOSTUNREACH: 'error.offline',
  ETIMEDOUT: 'error.timeout',
  UND_ERR_CONNECT_TIMEOUT: 'error.timeout',
  UND_ERR_HEADERS_TIMEOUT: 'error.timeout',
  UND_ERR_BODY_TIMEOUT: 'error.timeout',
}
/** As in CERT_HAS_EXPIRED, DEPTH_ZERO_SELF_SIGNED_CERT or net::ERR_CERT_DATE_INVALID. */
const CERTIFICATE = /(?:^|_)CERT(?:_|$)|_LEAF_SIGNATURE$/

export function reasonOfSystem(error: object): TextKey | undefined {
  const { code, name, syscall, address, message } = error as Record<string, unknown>
  if (name === 'TimeoutError') return 'error.timeout'
  if (typeof code === 'string' && CERTIFICATE.test(code)) return 'error.certificate'
  // How the windows' own network says it.
  if (typeof message === 'string' && message.startsWith('net::ERR_')) {
    return CERTIFICATE.test(message) ? 'error.certificate' : 'error.offline'
  }
  // A browser's refusals to open a microphone.
  if (name === 'NotAllowedError' || name === 'NotFoundError' || name === 'NotReadableError')
    return 'zared.error.micOpen'
  // A program that doesn't start, or a server of this machine, is named by whoever needed it.
  if (typeof syscall === 'string' && syscall.startsWith('spawn')) return undefined
  // The database adds what it did then, as in SQLITE_BUSY_SNAPSHOT.
  const reason = typeof code === 'string' ? REASON_BY_CODE[code.replace(/^(SQLITE_[A-Z]+)_.*/, '$1')] : undefined
  return reason === 'error.offline' && (address === '127.0.0.1' || address === '::1') ? undefined : reason
}
