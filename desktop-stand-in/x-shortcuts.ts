import koffi from 'koffi'
import { countErrors } from './x-display.ts'
import { display, displayEvents, hearSoon, root } from './x-events.ts'

/** Takes keys from every program on the display, as global shortcuts do elsewhere. */
const library = koffi.load('libX11.so.6')
const sync = library.func('int XSync(void *display, int discard)')
const keysymOf = library.func('unsigned long XStringToKeysym(const char *name)')
const keycodeOf = library.func('unsigned char XKeysymToKeycode(void *display, unsigned long keysym)')
const grabKey = library.func(
  'int XGrabKey(void *display, int keycode, unsigned int modifiers, unsigned long window, int ownerEvents, int pointerMode, int keyboardMode)',
)
const ungrabKey = library.func(
  'int XUngrabKey(void *display, int keycode, unsigned int modifiers, unsigned long window)',
)

const SHIFT = 1
const CAPS_LOCK = 2
const CONTROL = 4
const ALT = 8
const NUM_LOCK = 16
const SUPER = 64
const MODIFIERS: Record<string, number> = { Shift: SHIFT, Control: CONTROL, Alt: ALT, Super: SUPER }
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK]
const KEYSYMS: Record<string, string> = {
  enter: 'Return',
  esc: 'Escape',
  space: 'space',
  backspace: 'BackSpace',
  pageup: 'Prior',
  pagedown: 'Next',
  plus: 'plus',
}

const ASYNCHRONOUS = 1

const held = new Map<string, { keycode: number; modifiers: number; callback: () => void }>()

/** Answers false for a key that another program holds, or that the keyboard hasn't got. */
export function takeShortcut(accelerator: string, callback: () => void): boolean {
  const parts = accelerator.split('+')
  const key = parts.pop() ?? ''
  const modifiers = parts.reduce((mask, part) => mask | (MODIFIERS[part] ?? 0), 0)
  const name = KEYSYMS[key.toLowerCase()] ?? (key.length === 1 ? key.toLowerCase() : key.replace(/^num(?=\d$)/, 'KP_'))
  const keycode = keycodeOf(display, keysymOf(name))
  if (!keycode) return false
  const refusals = countErrors(() => {
    for (const lock of LOCKS) grabKey(display, keycode, modifiers | lock, root, 0, ASYNCHRONOUS, ASYNCHRONOUS)
    sync(display, 0)
  })
  held.set(accelerator, { keycode, modifiers, callback })
  if (refusals > 0) giveShortcutBack(accelerator)
  hearSoon()
  return refusals === 0
}

export function giveShortcutBack(accelerator: string): void {
  const shortcut = held.get(accelerator)
  if (!shortcut) return
  held.delete(accelerator)
  for (const lock of LOCKS) ungrabKey(display, shortcut.keycode, shortcut.modifiers | lock, root)
  sync(display, 0)
  hearSoon()
}

displayEvents.on('key', (keycode, state) => {
  const modifiers = state & (SHIFT | CONTROL | ALT | SUPER)
  for (const shortcut of [...held.values()]) {
    if (shortcut.keycode === keycode && shortcut.modifiers === modifiers) shortcut.callback()
  }
})
