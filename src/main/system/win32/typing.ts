import { foregroundWindowAnswers, getForegroundWindowInfo } from '../foreground-window.ts'
import { LONGEST_HOLD_MS, waitForModifiersReleased } from '../key-state.ts'
import { isWin32SendInputAvailable, sendWin32UnicodeText } from './send-input.ts'

/** So much goes out before the program is waited for and the focus is looked at again. */
const UNITS_AT_ONCE = 500
/** A program that is busy for longer counts as hung. */
const PATIENCE_MS = 30_000

/** False when nothing was typed. */
export async function typeOnWindows(text: string): Promise<boolean> {
  if (!isWin32SendInputAvailable()) return false
  const focused = () => getForegroundWindowInfo()?.hwnd
  const target = focused()
  let isBegun = false
  for (const part of partsOf(text)) {
    if (isBegun && !(await foregroundWindowAnswers(PATIENCE_MS))) {
      throw new Error('the focused program does not read its keys')
    }
    // Whoever dictates may hold the key for the next sentence by now.
    if (!(await waitForModifiersReleased(LONGEST_HOLD_MS))) throw new Error('a modifier key is still held')
    if (focused() !== target) throw new Error('another window has taken the focus')
    if (!sendWin32UnicodeText(part)) {
      if (isBegun) throw new Error('Windows takes no more keys')
      return false
    }
    isBegun = true
  }
  return true
}

/** Never between the two halves of a character. */
function partsOf(text: string): string[] {
  return text.match(new RegExp(`[^]{1,${UNITS_AT_ONCE}}(?<![\\ud800-\\udbff])`, 'g')) ?? []
}
