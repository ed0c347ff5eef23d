import { expect, test } from 'vitest'
import { compareVersions, isChannelAcceptable, parseVersion } from './version-order.ts'

test('versions rise from the first pre-release to the release', () => {
  const rising = [
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.2.9',
    '1.2.10',
  ]
  const orders = rising.slice(1).map((version, index) => compareVersions(rising[index], version))
  expect(orders).toEqual(orders.map(() => -1))
  expect(compareVersions('1.0.0', '1.0.0-rc.1')).toBe(1)
})

test.each([
  ['v1.2.3', '1.2.3', 0],
  ['  1.2.3+7 ', '1.2.3+8', 0],
  ['1.0.0-01', '1.0.0-1', 0],
  ['1.0.0-a..b', '1.0.0-a.a', -1],
  ['1.0.0-a..b', '1.0.0-a.5', 1],
  ['1.2', '1.2.0', undefined],
  ['1.2.3.4', '1.2.3', undefined],
  ['V1.2.3', '1.2.3', undefined],
  ['1.2.3-', '1.2.3', undefined],
  ['1.2.3+', '1.2.3', undefined],
  ['1.2.3-a_b', '1.2.3', undefined],
  [undefined, '1.2.3', undefined],
])('%s against %s', (left, right, order) => {
  expect(compareVersions(left, right)).toBe(order)
})

test('a dash belongs to its identifier', () => {
  expect(parseVersion('1.0.0-a-1')?.prerelease).toEqual(['a-1'])
})

test.each([
  [false, '1.2.0', '1.3.0-beta.1', false],
  [false, '1.3.0-beta.1', '1.3.0-beta.2', true],
  [true, '1.2.0', '1.3.0-beta.1', true],
  [true, '1.2.0', '1.2.0', false],
  [true, '1.2.0', '1.1.0', false],
  [true, '1.2.0', 'soon', false],
])('pre-releases %s: from %s to %s', (allowed, current, target, acceptable) => {
  expect(isChannelAcceptable(allowed, current, target)).toBe(acceptable)
})
