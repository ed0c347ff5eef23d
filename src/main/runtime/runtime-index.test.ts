import { expect, test } from 'vitest'
import { parseRuntimeIndex } from './runtime-index.ts'

const DIGEST = 'a'.repeat(64)
const part = (change: object = {}) => ({ name: 'p', size: 1, sha256: DIGEST, url: 'https://x.invalid/p', ...change })
const entry = (change: object = {}) => ({ archive: 'a', sha256: DIGEST, totalSize: 0, parts: [part()], ...change })
const index = (sidecar: unknown, change: object = {}) => ({ version: '1.16.0', components: { sidecar }, ...change })

test.each<[string, unknown, string]>([
  ['a list', [], '최상위 값이 객체가 아닙니다'],
  ['half a version', index(entry(), { version: '1.16' }), 'version 이 semver 문자열이 아닙니다'],
  ['half a target', index(entry(), { platform: 'win32' }), 'platform/arch'],
  ['no component', { version: '1.16.0', components: {} }, 'sidecar 구성 요소가 없습니다'],
  ['no parts', index(entry({ parts: [] })), 'sidecar.parts 가 비어 있습니다'],
  ...['../x', 'a\\b', 'C:x', '.', '', 'x'.repeat(256)].map((name): [string, unknown, string] => [
    `the part name "${name.slice(0, 5)}"`,
    index(entry({ parts: [part({ name })] })),
    'parts[0].name 이 안전한 파일 이름이 아닙니다',
  ]),
  ...[-1, 0.5, 2 ** 53].map((size): [string, unknown, string] => [
    `the size ${size}`,
    index(entry({ parts: [part({ size })] })),
    'parts[0].size 가 올바르지 않습니다',
  ]),
  ['a file address', index(entry({ parts: [part({ url: 'file:///x' })] })), '허용되지 않습니다 (file:)'],
  ['a part named like the archive', index(entry({ archive: 'p' })), '이름이 중복됩니다'],
  ['an old engine', index(entry({ sha256: 'x' }), { version: '1.16.0-rc.1' }), '최소 요구 버전(1.16.0)보다 낮습니다'],
  ['a short digest', index(entry({ sha256: 'x' })), 'sidecar.sha256 해시가'],
])('an index with %s is refused', (_, value, message) => {
  expect(() => parseRuntimeIndex(value, 'sidecar')).toThrow(message)
})

test('a usable index gives the component, whatever platform it doesn’t name', () => {
  const value = index(entry({ sha256: DIGEST.toUpperCase() }), { version: 'v1.16.0+build.5' })
  const target = { platform: 'darwin', arch: 'arm64' }
  expect(parseRuntimeIndex(value, 'sidecar', undefined, target).entry).toEqual(entry())
})
