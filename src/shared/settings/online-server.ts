import { CONFIG_DEFAULTS } from './config.ts'

/**
 * The address of the user's own online server, or nothing while none was set. The default stands for
 * none: whatever listens there on this machine isn't meant to get a password.
 */
export function chosenOnlineServer(address: unknown): string {
  return typeof address !== 'string' || address === CONFIG_DEFAULTS.onlineApiUrl ? '' : address
}
