import { expect, test } from 'vitest'
import {
  DEFAULT_UPDATE_POLICY,
  decideUpdate,
  evaluateUpdateOffer,
  isWithinRollout,
  parseUpdatePolicy,
  rolloutBucket,
  shouldPromptForUpdate,
  type UpdatePolicy,
} from './update-policy.ts'

test.each<[unknown, Partial<UpdatePolicy>]>([
  [{ killSwitch: 'false' }, { killSwitch: true }],
  [{ killSwitch: null }, { killSwitch: true }],
  [{ stagingPercentage: '5' }, { stagingPercentage: 0 }],
  [{ stagingPercentage: 5.5 }, { stagingPercentage: 0 }],
  [{ stagingPercentage: null }, { stagingPercentage: 0 }],
  [{ stagingPercentage: -3 }, { stagingPercentage: 0 }],
  [{ stagingPercentage: 250 }, { stagingPercentage: 100 }],
  [{ fullInstallVersionGap: -1, minimumSupportedVersion: 'latest', forceInstallBelow: 5, defaultChannel: 'Beta' }, {}],
  [
    { fullInstallVersionGap: 0, forceInstallBelow: '1.2.0' },
    { fullInstallVersionGap: 0, forceInstallBelow: '1.2.0' },
  ],
  [{ channels: { latest: { allowPrerelease: 'yes' } } }, {}],
  [
    { channels: { beta: { allowPrerelease: false } } },
    { channels: { ...DEFAULT_UPDATE_POLICY.channels, beta: { allowPrerelease: false } } },
  ],
  [[{ killSwitch: true }], {}],
  [null, {}],
])('reads %j', (document, changes) => {
  expect(parseUpdatePolicy(document)).toEqual({ ...DEFAULT_UPDATE_POLICY, ...changes })
})

test('downloads the whole installer over a wide gap only', () => {
  const isFull = (target: string, changes = {}) =>
    decideUpdate({ ...DEFAULT_UPDATE_POLICY, ...changes }, '1.18.5', target).forceFull
  expect(['1.21.0', '1.20.9', '2.0.0'].map((target) => isFull(target))).toEqual([true, false, true])
  expect(isFull('2.9.0', { fullInstallOnMajorChange: false })).toBe(false)
})

test.each<[Partial<UpdatePolicy>, string, string | null, string]>([
  [{}, '2.0.0', null, 'prompt'],
  [{}, '2.0.0', '2.0.0', 'skipped'],
  [{}, '1.0.0', null, 'channel'],
  [{}, '2.0.0-beta.1', null, 'channel'],
  [{}, 'newest', null, 'channel'],
  [{ stagingPercentage: 97 }, '2.0.0', null, 'rollout'],
  [{ stagingPercentage: 98 }, '2.0.0', null, 'prompt'],
  [{ minimumSupportedVersion: '1.0.0' }, '2.0.0', '2.0.0', 'skipped'],
  [{ minimumSupportedVersion: '1.0.1', stagingPercentage: 0 }, '2.0.0', '2.0.0', 'prompt'],
  [{ minimumSupportedVersion: '1.0.1', forceInstallBelow: '1.0.1' }, '2.0.0', '2.0.0', 'force-download'],
  [{ forceInstallBelow: '1.0.1', killSwitch: true }, '2.0.0', null, 'kill-switch'],
])('with %j the offer of %s (skipped: %s) is: %s', (changes, targetVersion, skippedVersion, verdict) => {
  const policy = { ...DEFAULT_UPDATE_POLICY, ...changes }
  const offer = { policy, channel: 'latest' as const, currentVersion: '1.0.0', deviceId: 'device-1' }
  const evaluation = evaluateUpdateOffer({ ...offer, targetVersion, skippedVersion })
  expect(evaluation.action === 'ignore' ? evaluation.reason : evaluation.action).toBe(verdict)
})

test('places a device in a rollout for good', () => {
  expect(rolloutBucket('device-1', '2.0.0')).toBe(97)
  const decision = decideUpdate(DEFAULT_UPDATE_POLICY, '1.0.0', '2.0.0')
  const reached = (stagingPercentage: number) =>
    Array.from({ length: 1000 }, (_, index) => `device-${index}`).filter((device) =>
      isWithinRollout({ ...DEFAULT_UPDATE_POLICY, stagingPercentage }, device, '3.0.0', decision),
    )
  const some = reached(30)
  expect(some.length).toBeGreaterThan(240)
  expect(some.length).toBeLessThan(360)
  expect(reached(60)).toEqual(expect.arrayContaining(some))
})

test('asks again after a day, for another version, and once it has become mandatory', () => {
  const hours = (count: number) => count * 60 * 60 * 1000
  const last = { version: '2.0.0', mandatory: false, at: 0 }
  expect(shouldPromptForUpdate(last, { version: '2.0.0', mandatory: false }, hours(23))).toBe(false)
  expect(shouldPromptForUpdate(last, { version: '2.0.0', mandatory: false }, hours(24))).toBe(true)
  expect(shouldPromptForUpdate(last, { version: '2.0.1', mandatory: false }, 1)).toBe(true)
  expect(shouldPromptForUpdate(last, { version: '2.0.0', mandatory: true }, 1)).toBe(true)
})
