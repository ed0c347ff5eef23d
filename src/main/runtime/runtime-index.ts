import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { isRecord } from '../../shared/is-record.ts'
import { RUNTIME_COMPONENTS, type RuntimeComponent } from '../../shared/speech/types.ts'
import { compareVersions, parseVersion } from '../../shared/updates/version-order.ts'

export interface RuntimePart {
  name: string
  size: number
  sha256: string
  url: string
}

export interface RuntimeIndexEntry {
  archive: string
  sha256: string
  /** For progress only. */
  totalSize: number
  parts: RuntimePart[]
}

interface RuntimeTarget {
  platform: string
  arch: string
}

/**
 * Rises when the program starts to need a newer component. It isn't the program's own version, so
 * that a release that keeps the engine makes nobody download it again.
 */
export const RUNTIME_MIN_VERSION: Record<RuntimeComponent, string | null> = { sidecar: '1.16.0', ffmpeg: null }

export function isRuntimeComponent(value: unknown): value is RuntimeComponent {
  return RUNTIME_COMPONENTS.includes(value as RuntimeComponent)
}

export function isRuntimeVersionSatisfied(version: unknown, minimum: string | null): boolean {
  return minimum === null || (compareVersions(version, minimum) ?? -1) >= 0
}

type RejectionReason = 'feed-outdated' | 'platform-mismatch'

/** A well-formed index that is of no use here. */
class RuntimeIndexRejectedError extends VyraError {
  readonly rejection: RejectionReason

  constructor(rejection: RejectionReason, message: string) {
    super(ErrorCode.ConfigReadFailed, message, { reason: rejection })
    this.rejection = rejection
  }
}

export function isRuntimeIndexRejected(
  error: unknown,
  rejection?: RejectionReason,
): error is RuntimeIndexRejectedError {
  return error instanceof RuntimeIndexRejectedError && (rejection === undefined || error.rejection === rejection)
}

/** Picks one component out of the feed's index, or refuses the index. */
export function parseRuntimeIndex(
  index: unknown,
  component: RuntimeComponent,
  minimum: string | null = RUNTIME_MIN_VERSION[component],
  target?: RuntimeTarget,
): { version: string; entry: RuntimeIndexEntry } {
  if (!isRecord(index)) throw invalid('최상위 값이 객체가 아닙니다')
  const { version, components } = index
  if (typeof version !== 'string' || !parseVersion(version)) throw invalid('version 이 semver 문자열이 아닙니다')
  requireTarget(index, version, target)
  if (!isRecord(components)) throw invalid('components 가 없습니다')
  if (!Object.hasOwn(components, component)) {
    throw new VyraError(
      ErrorCode.ConfigReadFailed,
      `런타임 인덱스에 ${component} 구성 요소가 없습니다 (version=${version})`,
    )
  }
  const raw = components[component]
  if (!isRecord(raw)) throw invalid(`${component} 항목이 객체가 아닙니다`)
  const { archive, totalSize } = raw
  if (!isSafeFileName(archive)) throw invalid(`${component}.archive 가 안전한 파일 이름이 아닙니다`)
  if (!isSize(totalSize)) throw invalid(`${component}.totalSize 가 올바르지 않습니다`)
  if (!Array.isArray(raw.parts) || raw.parts.length === 0) throw invalid(`${component}.parts 가 비어 있습니다`)
  const parts = raw.parts.map((part, position) => parsePart(part, `parts[${position}]`))
  if (new Set([archive, ...parts.map((part) => part.name)]).size !== parts.length + 1) {
    throw invalid(`${component} 부품/아카이브 이름이 중복됩니다`)
  }
  if (!isRuntimeVersionSatisfied(version, minimum)) {
    throw new RuntimeIndexRejectedError(
      'feed-outdated',
      `런타임 feed의 ${component} 버전(${version})이 이 앱의 최소 요구 버전(${minimum})보다 낮습니다`,
    )
  }
  return { version, entry: { archive, sha256: digest(raw.sha256, `${component}.sha256`), totalSize, parts } }
}

function requireTarget(index: Record<string, unknown>, version: string, target?: RuntimeTarget): void {
  const { platform, arch } = index
  if (platform === undefined && arch === undefined) return
  if (typeof platform !== 'string' || !platform || typeof arch !== 'string' || !arch) {
    throw invalid('platform/arch 가 비어 있거나 문자열이 아닙니다')
  }
  if (!target || (platform === target.platform && arch === target.arch)) return
  const wanted = `${target.platform}-${target.arch}`
  throw new RuntimeIndexRejectedError(
    'platform-mismatch',
    `이 플랫폼(${wanted})용 런타임이 feed에 없습니다 (feed=${platform}-${arch}, version=${version})`,
  )
}

function parsePart(part: unknown, field: string): RuntimePart {
  if (!isRecord(part)) throw invalid(`${field} 항목이 객체가 아닙니다`)
  const { name, size, url } = part
  if (!isSafeFileName(name)) throw invalid(`${field}.name 이 안전한 파일 이름이 아닙니다`)
  if (!isSize(size)) throw invalid(`${field}.size 가 올바르지 않습니다`)
  const sha256 = digest(part.sha256, `${field}.sha256`)
  if (typeof url !== 'string') throw invalid(`${field}.url URL이 없습니다`)
  if (!URL.canParse(url)) throw invalid(`${field}.url URL을 해석할 수 없습니다`)
  const { protocol } = new URL(url)
  if (protocol !== 'https:' && protocol !== 'http:') {
    throw invalid(`${field}.url URL 프로토콜이 허용되지 않습니다 (${protocol})`)
  }
  return { name, size, sha256, url }
}

/** The feed names files; none of them may name a place outside their folder. */
function isSafeFileName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    name.length >= 1 &&
    name.length <= 255 &&
    name !== '.' &&
    name !== '..' &&
    !['/', '\\', ':', '\0'].some((character) => name.includes(character))
  )
}

function isSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

function digest(value: unknown, key: string): string {
  if (typeof value !== 'string' || !/^[0-9a-f]{64}$/i.test(value)) {
    throw invalid(`${key} 해시가 SHA-256 형식이 아닙니다`)
  }
  return value.toLowerCase()
}

function invalid(detail: string): VyraError {
  return new VyraError(ErrorCode.ConfigReadFailed, `런타임 인덱스 형식이 올바르지 않습니다: ${detail}`)
}
