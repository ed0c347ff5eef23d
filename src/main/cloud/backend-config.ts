import { SERVICE_ADDRESSES } from '../../shared/settings/service-addresses.ts'

const { url, publishableKey, acceptsTokensInLinks } = SERVICE_ADDRESSES.cloudBackend

export const cloudBackend = {
  /** Paths are put behind it, also where somebody copied it with a slash at its end. */
  url: (process.env.SUPABASE_URL || url).replace(/\/+$/, ''),
  publishableKey: process.env.SUPABASE_ANON_KEY || publishableKey,
  /** For a backend without code exchange, whose sign-in answers the tokens themselves. */
  acceptsTokensInLinks: acceptsTokensInLinks as boolean,
}

export function isCloudConfigured(): boolean {
  return cloudBackend.url !== '' && cloudBackend.publishableKey !== ''
}
