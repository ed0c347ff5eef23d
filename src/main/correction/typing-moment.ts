import { detectJamoNoise, hasSuspiciousTypo } from '../../shared/correction/jamo-noise.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import { tokenizeWords } from '../../shared/hangul/words.ts'
import { isAppExcluded, isTerminalApp } from '../../shared/typing/applications.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { configGet } from '../settings/config-service.ts'
import { endsWithBoundary, LAYOUT_TRAILING_MIN_IDLE_MS, SETTLED_MIN_IDLE_MS } from './correction-selection.ts'

export const LAYOUT_BOUNDARY_MIN_IDLE_MS = 25
const LAYOUT_VIM_CMD_MIN_IDLE_MS = 135
const SUSPICIOUS_BOUNDARY_MIN_IDLE_MS = 350
const COMPOSING_MIN_IDLE_MS = 690
const MODEL_CHECK_MIN_CHARS = 3

export function leastIdle(isBoundary: boolean, isVimCommand: boolean): number {
  if (isBoundary) return LAYOUT_BOUNDARY_MIN_IDLE_MS
  return isVimCommand ? LAYOUT_VIM_CMD_MIN_IDLE_MS : LAYOUT_TRAILING_MIN_IDLE_MS
}

export function leastThoroughIdle(isBoundary: boolean, isComposing: boolean, region: string): number {
  if (isBoundary && hasSuspiciousTypo(region)) return SUSPICIOUS_BOUNDARY_MIN_IDLE_MS
  return isComposing && !isBoundary ? COMPOSING_MIN_IDLE_MS : SETTLED_MIN_IDLE_MS
}

export function isReadable({ available, isEditable, isPassword, hasSelection, appName }: TypedContext): boolean {
  const isExcluded = isAppExcluded(appName, configGet('inputExcludedApps') ?? [])
  return available && isEditable && !isPassword && !hasSelection && !isExcluded
}

export function isTerminal({ terminalMode, appName }: TypedContext): boolean {
  return terminalMode === true || isTerminalApp(appName)
}

export function isWorthModelCheck(region: string): boolean {
  const length = region.replace(/\s/g, '').length
  const words = tokenizeWords(region).length
  if (length < MODEL_CHECK_MIN_CHARS || words === 0) return false
  return words >= 2 ? length >= 4 : hasSuspiciousTypo(region) || (length >= 4 && endsWithBoundary(region))
}

/** Not the jamo at the caret, which may begin the next syllable. */
export function detectSafeJamoNoise(prefix: string, ignoredWords: readonly string[]): TypoCorrection[] {
  return detectJamoNoise(prefix, { ignoredWords }).filter(({ from, to, end }) =>
    to ? end < prefix.length : /[ \t]$/.test(from),
  )
}
