import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getCloudSyncService } from '../cloud/cloud-sync-service.ts'
import { handleDeepLink } from './deep-link.ts'
import { findDeepLink } from './protocol.ts'

let log = ''
const account = getCloudSyncService()

beforeEach(() => {
  log = ''
  const capture = (text: string | Uint8Array) => {
    log += text
    return true
  }
  vi.spyOn(process.stdout, 'write').mockImplementation(capture)
  vi.spyOn(process.stderr, 'write').mockImplementation(capture)
  vi.spyOn(account, 'handleAuthTokens').mockRejectedValue(new Error('refused SECRET-A'))
  vi.spyOn(account, 'handleAuthCallback').mockResolvedValue()
})
afterEach(() => void vi.restoreAllMocks())

const TOKENS = 'access_token=SECRET-A&refresh_token=SECRET-B'
test.each([
  [`vyra-voice://auth-callback#${TOKENS}`, 'tokens', 'query=no, fragment=yes'],
  [`vyra-voice://auth-callback?code=SECRET-C#${TOKENS}`, 'tokens', 'query=yes, fragment=yes'],
  ['vyra-voice://auth-callback/any/path?code=SECRET-C', 'code', 'handleAuthCallback completed'],
  ['vyra-voice://auth-callback#access_token=SECRET-A', undefined, 'neither access_token'],
  [`vyra-voice://auth-callback?${TOKENS}`, undefined, 'neither access_token'],
  [`vyra-voice://auth-callback?error=denied#${TOKENS}`, undefined, 'denied — (no description)'],
  [`vyra-voice://Auth-Callback#${TOKENS}`, undefined, 'Unknown deep link host: "Auth-Callback"'],
  [`vyra-voice://[auth-callback#${TOKENS}`, undefined, 'Failed to parse deep link URL: Invalid URL'],
])('%s signs in by %s', async (link, way, logged) => {
  await handleDeepLink(link)

  expect(vi.mocked(account.handleAuthTokens).mock.calls).toEqual(
    way === 'tokens' ? [[{ accessToken: 'SECRET-A', refreshToken: 'SECRET-B' }]] : [],
  )
  expect(vi.mocked(account.handleAuthCallback).mock.calls).toEqual(way === 'code' ? [['SECRET-C']] : [])
  expect(log).toContain(logged)
  expect(log).not.toContain('SECRET')
})

test('a later instance hands over the first link among its arguments', () => {
  expect(findDeepLink(['program', '--x=vyra-voice://no', 'vyra-voice://one', 'vyra-voice://two'])).toBe(
    'vyra-voice://one',
  )
})
