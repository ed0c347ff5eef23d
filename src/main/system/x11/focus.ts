import { LINUX_TERMINALS } from '../../../shared/typing/applications.ts'
import { askX11Display, openX11Display } from './display.ts'

const TERMINAL_CLASSES: ReadonlySet<string> = new Set(LINUX_TERMINALS)

/** The window with the keyboard focus; null when it can't be told. */
export function x11FocusedWindow(): number | null {
  return askX11Display()?.focusedWindow() ?? null
}

/** Whether the focused window's program has read its newest input in that time; null when it can't be asked. */
export async function x11FocusCaughtUp(patienceMs: number): Promise<boolean | null> {
  const display = openX11Display()
  const window = display?.focusedWindow()
  const hasCaughtUp = window ? await display?.hasCaughtUp(window, patienceMs) : null
  display?.close()
  return hasCaughtUp ?? null
}

export function isX11TerminalFocused(): boolean {
  const display = askX11Display()
  const window = display?.focusedWindow()
  const classes = window ? display?.nearestProperty(window, 'WM_CLASS') : null
  const names = classes?.value.toString('latin1').split('\0') ?? []
  return names.some((name) => TERMINAL_CLASSES.has(name.toLowerCase()))
}
