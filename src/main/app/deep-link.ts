import { causeOf } from '../../shared/errors.ts'
import { getCloudSyncService } from '../cloud/cloud-sync-service.ts'
import { getLogger } from '../system/logger.ts'

const SIGN_IN_HOST = 'auth-callback'

const log = getLogger('deep-link')

/** Accepts only the way back from a sign-in. What a link carries never reaches the log; every failure does. */
export async function handleDeepLink(link: string): Promise<void> {
  let url: URL
  try {
    url = new URL(link)
  } catch (thrown) {
    // The error object itself repeats the whole link.
    log.error(`Failed to parse deep link URL: ${causeOf(thrown)}`)
    return
  }
  const query = url.searchParams
  const fragment = new URLSearchParams(url.hash.slice(1))
  const has = (part: string) => (part.length > 1 ? 'yes' : 'no')
  log.info(
    `Deep link received: ${url.protocol}//${url.host}${url.pathname} (query=${has(url.search)}, fragment=${has(url.hash)})`,
  )
  if (url.host !== SIGN_IN_HOST) {
    log.warn(`Unknown deep link host: "${url.host}" (expected '${SIGN_IN_HOST}')`)
    return
  }

  const error = query.get('error') ?? fragment.get('error')
  if (error) {
    const description = query.get('error_description') ?? fragment.get('error_description') ?? '(no description)'
    log.error(`Supabase OAuth returned error: ${error} — ${description}`)
    getCloudSyncService().handleAuthRefusal()
    return
  }

  const accessToken = fragment.get('access_token')
  const refreshToken = fragment.get('refresh_token')
  const code = query.get('code')
  if (accessToken && refreshToken) {
    log.info('Implicit flow tokens detected, calling handleAuthTokens()')
    await completeSignIn('handleAuthTokens', [accessToken, refreshToken], () =>
      getCloudSyncService().handleAuthTokens({ accessToken, refreshToken }),
    )
  } else if (code) {
    log.info('PKCE flow code detected, calling handleAuthCallback()')
    await completeSignIn('handleAuthCallback', [code], () => getCloudSyncService().handleAuthCallback(code))
  } else {
    log.warn('auth-callback deep link had neither access_token (implicit) nor code (PKCE). Ignoring.')
  }
}

async function completeSignIn(operation: string, secrets: string[], signIn: () => Promise<void>) {
  try {
    await signIn()
    log.info(`${operation} completed successfully`)
  } catch (thrown) {
    const message = secrets.reduce((text, secret) => text.replaceAll(secret, '…'), causeOf(thrown))
    log.error(`${operation} failed: ${message}`)
  }
}
