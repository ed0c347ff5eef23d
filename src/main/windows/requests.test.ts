import { pathToFileURL } from 'node:url'
import { app } from 'electron'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { callsOf, request, resetDesktop } from '../../../desktop-stand-in/steering.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { registerWindowHandlers } from './requests.ts'

beforeAll(() => initInMemoryConfig())
beforeEach(() => {
  resetDesktop()
  app.on('window-all-closed', () => {})
  registerWindowHandlers()
})

test.each([
  ['https://example.com/', undefined, true],
  ['mailto:someone@example.com', undefined, true],
  ['http://example.com/', undefined, 'openExternal: URL scheme not allowed'],
  ['file:///etc/passwd', undefined, 'openExternal: URL scheme not allowed'],
  [42, undefined, 'openExternal: URL scheme not allowed'],
  ['https://example.com/', 'https://evil.example/', 'openExternal: untrusted sender'],
  ['https://example.com/', pathToFileURL('/tmp/dropped.html').href, 'openExternal: untrusted sender'],
])('opens %s for the page %s: %s', async (url, page, outcome) => {
  const answer = await request('system:openExternal', { url }, page ? { url: page } : {})
  if (outcome === true) {
    expect(answer).toEqual({ success: true })
    expect(callsOf('shell.openExternal')).toEqual([[url]])
  } else {
    expect(answer).toEqual({ success: false, error: { code: 802, message: outcome } })
    expect(callsOf('shell.openExternal')).toEqual([])
  }
})
