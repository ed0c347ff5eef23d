import { LINUX_TERMINALS } from '../../shared/typing/applications.ts'
import { openX11Display, type X11Display } from './x11-display.ts'

const TERMINAL_CLASSES: ReadonlySet<string> = new Set(LINUX_TERMINALS)

/** The window with the keyboard focus; null when it can't be told. */
export function x11FocusedWindow(): number | null {
  return ask((display) => display.focusedWindow())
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
  const classes = ask((display) => {
    const window = display.focusedWindow()
    return window === null ? null : display.nearestProperty(window, 'WM_CLASS')
  })
  const names = classes?.value.toString('latin1').split('\0') ?? []
  return names.some((name) => TERMINAL_CLASSES.has(name.toLowerCase()))
}

function ask<Answer>(question: (display: X11Display) => Answer): Answer | null {
  const display = openX11Display()
  if (!display) return null
  try {
    return question(display)
  } finally {
    display.close()
  }
}
