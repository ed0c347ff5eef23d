/** The precedence of Semantic Versioning 2.0.0, over a slightly wider grammar. */
interface ParsedVersion {
  major: number
  minor: number
  patch: number
  /** Empty for a release. */
  prerelease: (number | string)[]
}

export type Order = -1 | 0 | 1

export const UPDATE_CHANNELS = ['latest', 'beta', 'alpha'] as const
export type UpdateChannel = (typeof UPDATE_CHANNELS)[number]

const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(?:-([\dA-Za-z.-]+))?(?:\+[\dA-Za-z.-]+)?$/

export function parseVersion(value: unknown): ParsedVersion | undefined {
  const match = typeof value === 'string' ? VERSION.exec(value.trim()) : null
  if (!match) return undefined
  const [, major, minor, patch, prerelease] = match
  return {
    major: Number(major),
    minor: Number(minor),
    patch: Number(patch),
    prerelease: prerelease?.split('.').map((part) => (/^\d+$/.test(part) ? Number(part) : part)) ?? [],
  }
}

/** -1 when `a` comes before `b`. No order when either is no version: test for that before using the sign. */
export function compareVersions(a: unknown, b: unknown): Order | undefined {
  const left = parseVersion(a)
  const right = parseVersion(b)
  if (!left || !right) return undefined
  return (
    compare(left.major, right.major) ||
    compare(left.minor, right.minor) ||
    compare(left.patch, right.patch) ||
    comparePrerelease(left.prerelease, right.prerelease)
  )
}

function comparePrerelease(left: ParsedVersion['prerelease'], right: ParsedVersion['prerelease']): Order {
  if (left.length === 0 || right.length === 0) return compare(right.length, left.length)
  for (let index = 0; ; index++) {
    const a = left[index]
    const b = right[index]
    if (a === undefined || b === undefined) return compare(left.length, right.length)
    if (a === b) continue
    if (typeof a === typeof b) return compare(a, b)
    return typeof a === 'number' ? -1 : 1
  }
}

export function isUpdateChannel(value: unknown): value is UpdateChannel {
  return UPDATE_CHANNELS.some((channel) => channel === value)
}

/** Whether `targetVersion` may be offered over the running one. A pre-release build keeps getting newer ones. */
export function isChannelAcceptable(
  allowPrerelease: boolean,
  currentVersion: unknown,
  targetVersion: unknown,
): boolean {
  const current = parseVersion(currentVersion)
  const target = parseVersion(targetVersion)
  if (!current || !target) return false
  if (!allowPrerelease && target.prerelease.length > 0 && current.prerelease.length === 0) return false
  return compareVersions(currentVersion, targetVersion) === -1
}

function compare<Value extends number | string>(left: Value, right: Value): Order {
  return left < right ? -1 : left > right ? 1 : 0
}
