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
/** Of other words no dictionary says that they are wrong, so that whatever the model finds there is left. */
const IN_KNOWN_SCRIPT = /[\p{Script=Latin}\p{Script=Hangul}]{2}/u

export function leastIdle(isBoundary: boolean, isVimCommand: boolean): number {
  if (isBoundary) return LAYOUT_BOUNDARY_MIN_IDLE_MS
  return isVimCommand ? LAYOUT_VIM_CMD_MIN_IDLE_MS : LAYOUT_TRAILING_MIN_IDLE_MS
}

export function leastThoroughIdle(isBoundary: boolean, isComposing: boolean, isSuspicious: boolean): number {
  if (isBoundary && isSuspicious) return SUSPICIOUS_BOUNDARY_MIN_IDLE_MS
  return isComposing && !isBoundary ? COMPOSING_MIN_IDLE_MS : SETTLED_MIN_IDLE_MS
}

export function isReadable(context: TypedContext): boolean {
  const { available, isEditable, isPassword, isForCodes, hasSelection, appName } = context
  const isExcluded = isAppExcluded(appName, configGet('inputExcludedApps'))
  return available && isEditable && !isPassword && !isForCodes && !hasSelection && !isExcluded
}

export function isTerminal({ terminalMode, appName }: TypedContext): boolean {
  return terminalMode === true || isTerminalApp(appName)
}

export function isWorthModelCheck(region: string, isSuspicious: boolean): boolean {
  const length = region.replace(/\s/g, '').length
  const words = tokenizeWords(region).length
  if (length < MODEL_CHECK_MIN_CHARS || words === 0 || !IN_KNOWN_SCRIPT.test(region)) return false
  return words >= 2 ? length >= 4 : isSuspicious || (length >= 4 && endsWithBoundary(region))
}
