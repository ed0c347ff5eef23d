import type { BrowserWindow } from 'electron'
import { causeOf } from '../../../shared/errors.ts'
import { loadForeignFunctions } from '../foreign-functions.ts'
import { getLogger } from '../logger.ts'

/** With this Windows asks a window what a press on it shall do. */
const MOUSE_ACTIVATE = 0x21
/** The shell takes it off the window again, and lets that press through. */
const MARK = 'Chrome.IgnoreMouseActivate'

let setProperty: ((window: bigint, name: string, value: number) => number) | undefined

/** Otherwise the shell drops every press on a window that never takes the keyboard, and none of its buttons works. */
export function acceptMousePresses(window: BrowserWindow): void {
  if (process.platform !== 'win32') return
  try {
    setProperty ??= loadForeignFunctions()
      .load('user32.dll')
      .func('int __stdcall SetPropW(uintptr_t window, str16 name, uintptr_t value)')
    const handle = window.getNativeWindowHandle().readBigUInt64LE()
    window.hookWindowMessage(MOUSE_ACTIVATE, () => void setProperty?.(handle, MARK, 1))
  } catch (thrown) {
    getLogger('win32-mouse-presses').warn(`A popup gets no clicks: ${causeOf(thrown)}`)
  }
}
