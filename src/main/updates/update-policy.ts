import { isRecord } from '../../shared/is-record.ts'
import {
  compareVersions,
  isChannelAcceptable,
  isUpdateChannel,
  parseVersion,
  UPDATE_CHANNELS,
  type UpdateChannel,
} from '../../shared/updates/version-order.ts'

/** How the publisher steers all installed copies at once. */
export interface UpdatePolicy {
  schemaVersion: 1
  defaultChannel: UpdateChannel
  channels: Record<UpdateChannel, { allowPrerelease: boolean }>
  /** Versions before it must be updated. */
  minimumSupportedVersion: string
  /** Versions before it are updated without asking. */
  forceInstallBelow: string | null
  fullInstallOnMajorChange: boolean
  /** From this many minor versions on, the whole installer is downloaded instead of the differences. */
  fullInstallVersionGap: number
  stagingPercentage: number
  killSwitch: boolean
}

export interface UpdateDecision {
  mandatory: boolean
  forceFull: boolean
  reason: 'standard' | 'below-minimum-supported' | 'below-force-install'
}

interface UpdateOfferInput {
  policy: UpdatePolicy
  channel: UpdateChannel
  currentVersion: string
  targetVersion: string
  skippedVersion: string | null
  deviceId: string
}

export type IgnoreReason = 'kill-switch' | 'channel' | 'skipped' | 'rollout'

export type UpdateOfferEvaluation =
  | { action: 'ignore'; reason: IgnoreReason; decision: UpdateDecision }
  | { action: 'force-download' | 'prompt'; isMajorUpgrade: boolean; decision: UpdateDecision }

export interface UpdatePromptRecord {
  version: string
  mandatory: boolean
  at: number
}

const UPDATE_REPROMPT_INTERVAL_MS = 24 * 60 * 60 * 1000

export const DEFAULT_UPDATE_POLICY: UpdatePolicy = {
  schemaVersion: 1,
  defaultChannel: 'latest',
  channels: { latest: { allowPrerelease: false }, beta: { allowPrerelease: true }, alpha: { allowPrerelease: true } },
  minimumSupportedVersion: '0.0.0',
  forceInstallBelow: null,
  fullInstallOnMajorChange: true,
  fullInstallVersionGap: 3,
  stagingPercentage: 100,
  killSwitch: false,
}

/**
 * A field of the wrong form keeps its default. Not so the two that hold updates back: a mistyped
 * `"true"` or `"5"` must stop them, not let them out to everyone.
 */
export function parseUpdatePolicy(raw: unknown): UpdatePolicy {
  const policy = structuredClone(DEFAULT_UPDATE_POLICY)
  if (!isRecord(raw)) return policy

  if (isUpdateChannel(raw.defaultChannel)) policy.defaultChannel = raw.defaultChannel
  if (isVersion(raw.minimumSupportedVersion)) policy.minimumSupportedVersion = raw.minimumSupportedVersion
  if (isVersion(raw.forceInstallBelow)) policy.forceInstallBelow = raw.forceInstallBelow
  if (typeof raw.fullInstallOnMajorChange === 'boolean') policy.fullInstallOnMajorChange = raw.fullInstallOnMajorChange
  if (isInteger(raw.fullInstallVersionGap) && raw.fullInstallVersionGap >= 0) {
    policy.fullInstallVersionGap = raw.fullInstallVersionGap
  }
  if (raw.stagingPercentage !== undefined) {
    policy.stagingPercentage = isInteger(raw.stagingPercentage) ? clampPercentage(raw.stagingPercentage) : 0
  }
  if (raw.killSwitch !== undefined) policy.killSwitch = raw.killSwitch !== false
  if (isRecord(raw.channels)) {
    for (const channel of UPDATE_CHANNELS) {
      const entry = raw.channels[channel]
      if (isRecord(entry) && typeof entry.allowPrerelease === 'boolean') {
        policy.channels[channel] = { allowPrerelease: entry.allowPrerelease }
      }
    }
  }
  return policy
}

export function decideUpdate(policy: UpdatePolicy, currentVersion: string, targetVersion: string): UpdateDecision {
  const current = parseVersion(currentVersion)
  const target = parseVersion(targetVersion)
  if (!current || !target) return { mandatory: false, forceFull: true, reason: 'standard' }

  const isBelow = (bound: string | null) => compareVersions(currentVersion, bound) === -1
  const reason = isBelow(policy.forceInstallBelow)
    ? 'below-force-install'
    : isBelow(policy.minimumSupportedVersion)
      ? 'below-minimum-supported'
      : 'standard'
  const forceFull =
    current.major === target.major
      ? target.minor - current.minor >= policy.fullInstallVersionGap
      : policy.fullInstallOnMajorChange
  return { mandatory: reason !== 'standard', forceFull, reason }
}

export function evaluateUpdateOffer(offer: UpdateOfferInput): UpdateOfferEvaluation {
  const { policy, channel, currentVersion, targetVersion, skippedVersion, deviceId } = offer
  const decision = decideUpdate(policy, currentVersion, targetVersion)
  const ignore = (reason: IgnoreReason): UpdateOfferEvaluation => ({ action: 'ignore', reason, decision })

  if (policy.killSwitch) return ignore('kill-switch')
  const allowsPrerelease = policy.channels[channel]?.allowPrerelease ?? false
  if (!isChannelAcceptable(allowsPrerelease, currentVersion, targetVersion)) return ignore('channel')
  if (!decision.mandatory && skippedVersion === targetVersion) return ignore('skipped')
  if (!isWithinRollout(policy, deviceId, targetVersion, decision)) return ignore('rollout')
  return {
    action: decision.reason === 'below-force-install' ? 'force-download' : 'prompt',
    isMajorUpgrade: parseVersion(currentVersion)?.major !== parseVersion(targetVersion)?.major,
    decision,
  }
}

export function isWithinRollout(
  policy: UpdatePolicy,
  deviceId: string,
  version: string,
  decision: UpdateDecision,
): boolean {
  return decision.mandatory || rolloutBucket(deviceId, version) < clampPercentage(policy.stagingPercentage)
}

/** FNV-1a: the same for a device and a version each time, so that a rising percentage only adds devices. */
export function rolloutBucket(deviceId: string, version: string): number {
  const text = `${deviceId}:${version}`
  let hash = 0x811c9dc5
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193)
  return (hash >>> 0) % 100
}

export function shouldPromptForUpdate(
  last: UpdatePromptRecord | null | undefined,
  offer: { version: string; mandatory: boolean },
  now: number,
  interval = UPDATE_REPROMPT_INTERVAL_MS,
): boolean {
  if (!last || last.version !== offer.version || (offer.mandatory && !last.mandatory)) return true
  return now - last.at >= interval
}

const isVersion = (value: unknown): value is string => parseVersion(value) !== undefined
const isInteger = (value: unknown): value is number => Number.isSafeInteger(value)
const clampPercentage = (value: number) => Math.min(100, Math.max(0, Math.floor(value)))
