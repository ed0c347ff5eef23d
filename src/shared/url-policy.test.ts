import { describe, expect, test } from 'vitest'
import { isAllowedExternalUrl, isAppNavigationTarget, isAppOrigin, isFileUrlWithinRoot, redact } from './url-policy.ts'

test.each([
  ['https://example.com/page?q=1', true],
  ['mailto:someone@example.com?subject=Hi', true],
  ['https://user@example.com/', false],
  ['https://:secret@example.com/', false],
  ['https://', false],
  ['http://example.com/', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['//example.com/', false],
  ['\\\\server\\share', false],
  ['   ', false],
  [undefined, false],
  [`https://example.com/${'a'.repeat(8192 - 20)}`, true],
  [`https://example.com/${'a'.repeat(8193 - 20)}`, false],
])('hands %.60s to the system: %s', (url, allowed) => {
  expect(isAllowedExternalUrl(url)).toBe(allowed)
})

const ROOT = 'file:///opt/app/renderer/'
const DRIVE = 'file:///C:/App/renderer/'
test.each([
  ['file:///opt/app/renderer/popups/tip/index.html', ROOT, true],
  ['file:///opt/app/renderer', ROOT, true],
  ['file:///opt/app/renderer-evil/index.html', ROOT, false],
  ['file:///opt/app/renderer/%2e%2e%2fsecret.html', ROOT, false],
  ['file:///opt/app/renderer/a%5C..%5Cb.html', ROOT, false],
  ['file:///opt/app/renderer/a%00.html', ROOT, false],
  ['file:///opt/app/renderer/%E0%A4%A.html', ROOT, false],
  ['file:///OPT/app/renderer/index.html', ROOT, false],
  ['file:///c:/app/RENDERER/index.html', DRIVE, true],
  ['file://server/opt/app/renderer/index.html', ROOT, false],
  ['https://opt/app/renderer/index.html', ROOT, false],
])('%s lies within %s: %s', (url, root, within) => {
  expect(isFileUrlWithinRoot(url, root)).toBe(within)
})

describe('the program’s own pages', () => {
  const origins = ['file://', 'http://localhost:5173']

  test.each([
    ['file:///opt/app/renderer/index.html', true, true],
    ['file:///opt/app/renderer/assets/main.js', true, false],
    ['file:///home/user/download.html', false, false],
    ['http://localhost:5173/popups/tip/', true, true],
    ['http://localhost:5174/', false, false],
    ['data:text/html,hello', false, false],
    ['about:blank', false, false],
  ])('%s is trusted: %s, may be shown: %s', (url, trusted, shown) => {
    expect(isAppOrigin(url, origins, ROOT)).toBe(trusted)
    expect(isAppNavigationTarget(url, origins, ROOT)).toBe(shown)
  })
})

test.each([
  ['https://example.com:8443/callback?token=secret#access_token=secret', 'https://example.com:8443'],
  ['file:///home/user/secret.html', 'file://'],
  ['not an address', '(unparseable)'],
])('the log shows %s as %s', (url, shown) => {
  expect(redact(url)).toBe(shown)
})
