import { type ForeignFunctions, loadForeignFunctions } from './foreign-functions.ts'

const WM_CLASS = 67
const STRING = 31
/** What the focus is when it follows the pointer, or is nowhere. */
const POINTER_ROOT = 1

/** Window classes of terminals, in lower case. */
const TERMINAL_CLASSES: ReadonlySet<string> = new Set([
  'xterm',
  'uxterm',
  'urxvt',
  'rxvt',
  'st',
  'st-256color',
  'gnome-terminal',
  'gnome-terminal-server',
  'org.gnome.console',
  'org.gnome.ptyxis',
  'konsole',
  'xfce4-terminal',
  'mate-terminal',
  'lxterminal',
  'qterminal',
  'terminator',
  'tilix',
  'guake',
  'alacritty',
  'kitty',
  'org.wezfurlong.wezterm',
  'com.mitchellh.ghostty',
  'foot',
])

/** The window with the keyboard focus; null when it can't be told. */
export function x11FocusedWindow(): number | null {
  return ask((display) => display.focusedWindow())
}

export function isX11TerminalFocused(): boolean {
  const classes = ask((display) => {
    const window = display.focusedWindow()
    return window === null ? null : display.classesOf(window)
  })
  return (classes ?? []).some((name) => TERMINAL_CLASSES.has(name.toLowerCase()))
}

type Display = ReturnType<typeof connect>
type Library = ReturnType<typeof bind>
let library: Library | null | undefined

function ask<Answer>(question: (display: Display) => Answer): Answer | null {
  if (process.platform !== 'linux') return null
  try {
    library ??= bind(loadForeignFunctions())
    const display = connect(library)
    try {
      return question(display)
    } finally {
      display.close()
    }
  } catch {
    return null
  }
}

/** XCB, because it hands an error back; the older library ends the process when a window is gone. */
function bind(foreign: ForeignFunctions) {
  const xcb = foreign.load('libxcb.so.1')
  const cookie = foreign.struct({ sequence: 'uint32_t' })
  const reply = (name: string) => xcb.func(name, 'void *', ['void *', cookie, 'void *'])
  return {
    foreign,
    free: foreign.load('libc.so.6').func('void free(void *pointer)'),
    connect: xcb.func('void *xcb_connect(const char *name, void *screen)'),
    hasError: xcb.func('int xcb_connection_has_error(void *connection)'),
    disconnect: xcb.func('void xcb_disconnect(void *connection)'),
    getInputFocus: xcb.func('xcb_get_input_focus', cookie, ['void *']),
    getInputFocusReply: reply('xcb_get_input_focus_reply'),
    queryTree: xcb.func('xcb_query_tree', cookie, ['void *', 'uint32_t']),
    queryTreeReply: reply('xcb_query_tree_reply'),
    getProperty: xcb.func('xcb_get_property', cookie, [
      'void *',
      'uint8_t',
      'uint32_t',
      'uint32_t',
      'uint32_t',
      'uint32_t',
      'uint32_t',
    ]),
    getPropertyReply: reply('xcb_get_property_reply'),
  }
}

function connect(xcb: Library) {
  const connection = xcb.connect(null, null)
  if (xcb.hasError(connection)) {
    xcb.disconnect(connection)
    throw new Error('No X display can be opened')
  }
  /** The answer's bytes, or null when the server answered with an error. */
  const read = (reply: unknown): Buffer | null => {
    if (!reply) return null
    const header = Buffer.from(xcb.foreign.decode(reply, xcb.foreign.array('uint8_t', 32)))
    const length = 32 + header.readUInt32LE(4) * 4
    const bytes = Buffer.from(xcb.foreign.decode(reply, xcb.foreign.array('uint8_t', length)))
    xcb.free(reply)
    return bytes
  }
  const parentOf = (window: number) => {
    const tree = read(xcb.queryTreeReply(connection, xcb.queryTree(connection, window), null))
    return tree ? tree.readUInt32LE(12) : 0
  }
  return {
    focusedWindow(): number | null {
      const focus = read(xcb.getInputFocusReply(connection, xcb.getInputFocus(connection), null))?.readUInt32LE(8)
      return focus && focus > POINTER_ROOT ? focus : null
    },
    /** Of the nearest window around it that has any: the focus may be in a part of the program's window. */
    classesOf(window: number): string[] {
      for (let current = window; current !== 0; current = parentOf(current)) {
        const cookie = xcb.getProperty(connection, 0, current, WM_CLASS, STRING, 0, 64)
        const property = read(xcb.getPropertyReply(connection, cookie, null))
        if (!property) return []
        const names = property.toString('latin1', 32, 32 + property.readUInt32LE(16))
        if (names) return names.split('\0').filter(Boolean)
      }
      return []
    },
    close: () => xcb.disconnect(connection),
  }
}
