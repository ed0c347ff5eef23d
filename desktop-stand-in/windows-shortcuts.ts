import koffi from 'koffi'

/** Takes keys from every other program, as Electron's shortcuts do on Windows. */
const user = koffi.load('user32.dll')
const register = user.func('int __stdcall RegisterHotKey(uintptr_t window, int id, uint32_t modifiers, uint32_t key)')
const unregister = user.func('int __stdcall UnregisterHotKey(uintptr_t window, int id)')
const peekMessage = user.func(
  'int __stdcall PeekMessageW(_Out_ uint8_t *message, intptr_t window, uint32_t first, uint32_t last, uint32_t remove)',
)

const HOTKEY_MESSAGE = 0x312
const MESSAGE = { size: 64, id: 16 }
/** Of this thread, and not of a window. */
const NO_WINDOW = -1

const MODIFIERS: Record<string, number> = { Alt: 1, Control: 2, Shift: 4, Super: 8 }
const KEYS: Record<string, number> = {
  backspace: 8,
  tab: 9,
  return: 13,
  enter: 13,
  esc: 27,
  escape: 27,
  space: 32,
  pageup: 33,
  pagedown: 34,
  end: 35,
  home: 36,
  left: 37,
  up: 38,
  right: 39,
  down: 40,
  insert: 45,
  delete: 46,
}

const held = new Map<string, { id: number; callback: () => void }>()
let lastId = 0

function keyOf(name: string): number | undefined {
  if (/^F\d+$/.test(name)) return 0x6f + Number(name.slice(1))
  if (/^num\d$/.test(name)) return 0x60 + Number(name.slice(3))
  return /^[A-Z0-9]$/i.test(name) ? name.toUpperCase().charCodeAt(0) : KEYS[name.toLowerCase()]
}

/** Answers false for a key that another program holds. */
export function takeShortcut(accelerator: string, callback: () => void): boolean {
  const parts = accelerator.split('+')
  const key = keyOf(parts.pop() ?? '')
  const modifiers = parts.reduce((mask, part) => mask | (MODIFIERS[part] ?? 0), 0)
  const id = ++lastId
  if (!key || !register(0, id, modifiers, key)) return false
  held.set(accelerator, { id, callback })
  return true
}

export function giveShortcutBack(accelerator: string): void {
  const shortcut = held.get(accelerator)
  if (!shortcut) return
  held.delete(accelerator)
  unregister(0, shortcut.id)
}

const message = Buffer.alloc(MESSAGE.size)
setInterval(() => {
  while (held.size > 0 && peekMessage(message, NO_WINDOW, HOTKEY_MESSAGE, HOTKEY_MESSAGE, 1)) {
    const id = Number(message.readBigUInt64LE(MESSAGE.id))
    for (const shortcut of [...held.values()]) if (shortcut.id === id) shortcut.callback()
  }
}, 10).unref()
