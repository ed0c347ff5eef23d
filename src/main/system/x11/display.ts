import { setTimeout as pause } from 'node:timers/promises'
import { type ForeignFunctions, loadForeignFunctions } from '../foreign-functions.ts'
import { steadyNow } from '../steady-clock.ts'

const ANY_TYPE = 0
const CLIENT_MESSAGE = 33
const SELECTION_ANSWER = 31
/** A window that is never seen. */
const INPUT_ONLY = 2
/** Down and up. */
const KEY_EVENTS = [2, 3]
const [BACKGROUND_ATTRIBUTE, EVENT_MASK_ATTRIBUTE] = [1 << 1, 1 << 11]
const OPAQUE = 0xff000000
/** Of the root window's own events and of its children's: programs answer to either. */
const ROOT_EVENTS = (1 << 17) | (1 << 19)
/** What the focus is when it follows the pointer, or is nowhere. */
const POINTER_ROOT = 1
const SETUP_RESOURCE_MASK = 16

type X11Display = NonNullable<ReturnType<typeof openX11Display>>
type Library = ReturnType<typeof bind>
let library: Library | undefined

let kept: X11Display | null = null

/** One connection for all quick questions: to open another takes longer than most answers. */
export function askX11Display(): X11Display | null {
  if (kept?.isBroken) {
    kept.close()
    kept = null
  }
  kept ??= openX11Display()
  return kept
}

/** A connection for questions about other programs' windows; null where there is no X display. */
export function openX11Display() {
  if (process.platform !== 'linux') return null
  let connection: unknown
  let xcb: Library
  try {
    library ??= bind(loadForeignFunctions())
    xcb = library
    connection = xcb.connect(null, null)
  } catch {
    return null
  }
  if (xcb.hasError(connection)) {
    xcb.disconnect(connection)
    return null
  }

  /** The answer's bytes, or null when the server answered with an error. */
  const read = (reply: unknown): Buffer | null => {
    if (!reply) return null
    const header = Buffer.from(xcb.foreign.decode(reply, xcb.foreign.array('uint8_t', 32)))
    // Events are as long as their header; only answers say how much follows.
    const length = header.readUInt8(0) === 1 ? 32 + header.readUInt32LE(4) * 4 : 32
    const bytes = Buffer.from(xcb.foreign.decode(reply, xcb.foreign.array('uint8_t', length)))
    xcb.free(reply)
    return bytes
  }
  const treeOf = (window: number) => {
    const tree = read(xcb.queryTreeReply(connection, xcb.queryTree(connection, window), null))
    return { root: tree?.readUInt32LE(8) ?? 0, parent: tree?.readUInt32LE(12) ?? 0 }
  }
  const atoms = new Map<string, number>()
  const atom = (name: string) => {
    const known = atoms.get(name)
    if (known !== undefined) return known
    const answer = read(xcb.internAtomReply(connection, xcb.internAtom(connection, 0, name.length, name), null))
    const found = answer?.readUInt32LE(8) ?? 0
    atoms.set(name, found)
    return found
  }

  const isTold = async (isIt: (type: number, event: Buffer) => boolean, patienceMs: number) => {
    const deadline = steadyNow() + patienceMs
    while (steadyNow() < deadline) {
      for (let event = read(xcb.pollForEvent(connection)); event; event = read(xcb.pollForEvent(connection))) {
        if (isIt(event.readUInt8(0) & 0x7f, event)) return true
      }
      await pause(2)
    }
    return false
  }

  let asker = 0
  const partOfProgram = xcb.foreign.decode(xcb.getSetup(connection), SETUP_RESOURCE_MASK, 'uint32_t')

  return {
    /** The same number for all windows of one program's connection. */
    programOf: (window: number) => (window & ~partOfProgram) >>> 0,

    isThere: (window: number) => treeOf(window).root !== 0,

    focusedWindow(): number | null {
      const focus = read(xcb.getInputFocusReply(connection, xcb.getInputFocus(connection), null))?.readUInt32LE(8)
      return focus && focus > POINTER_ROOT ? focus : null
    },

    /** A window of the program that plays the part, or holds the text, that this selection stands for; 0 for none. */
    ownerOf(selection: string): number {
      const cookie = xcb.getSelectionOwner(connection, atom(selection))
      return read(xcb.getSelectionOwnerReply(connection, cookie, null))?.readUInt32LE(8) ?? 0
    },

    /** Whether the owner of this selection says in that time what it holds. */
    ownerAnswers(selection: string, patienceMs: number): Promise<boolean> {
      if (!asker) {
        // It stays: many programs end when they answer, late as well, to a window that is gone.
        asker = xcb.generateId(connection)
        const { root } = treeOf(this.ownerOf(selection))
        xcb.createWindow(connection, 0, asker, root, 0, 0, 1, 1, 0, INPUT_ONLY, 0, 0, null)
      }
      // An earlier owner may have answered since.
      for (let event = xcb.pollForEvent(connection); event; event = xcb.pollForEvent(connection)) xcb.free(event)
      const targets = atom('TARGETS')
      xcb.convertSelection(connection, asker, atom(selection), targets, targets, 0)
      xcb.flush(connection)
      return isTold((type) => type === SELECTION_ANSWER, patienceMs)
    },

    /** Of the nearest window around this one that has it: the focus may be in a part of the program's window. */
    nearestProperty(window: number, name: string): { window: number; value: Buffer } | null {
      const property = atom(name)
      for (let current = window; current !== 0; current = treeOf(current).parent) {
        const cookie = xcb.getProperty(connection, 0, current, property, ANY_TYPE, 0, 256)
        const answer = read(xcb.getPropertyReply(connection, cookie, null))
        if (!answer) return null
        const bytes = answer.readUInt32LE(16) * (answer.readUInt8(1) / 8)
        if (bytes > 0) return { window: current, value: answer.subarray(32, 32 + bytes) }
      }
      return null
    },

    /** Waits until the window's program has read all events sent so far; null when it can't be asked. */
    async hasCaughtUp(focused: number, patienceMs: number): Promise<boolean | null> {
      const ping = atom('_NET_WM_PING')
      const protocols = this.nearestProperty(focused, 'WM_PROTOCOLS')
      if (!protocols?.value.length) return null
      const known = Array.from({ length: protocols.value.length / 4 }, (_, index) =>
        protocols.value.readUInt32LE(index * 4),
      )
      if (!known.includes(ping)) return null

      const { window } = protocols
      const mask = Buffer.alloc(4)
      mask.writeUInt32LE(ROOT_EVENTS)
      xcb.changeAttributes(connection, treeOf(window).root, EVENT_MASK_ATTRIBUTE, mask)
      const question = Buffer.alloc(32)
      question.writeUInt8(CLIENT_MESSAGE, 0)
      question.writeUInt8(32, 1)
      question.writeUInt32LE(window, 4)
      question.writeUInt32LE(atom('WM_PROTOCOLS'), 8)
      const mark = Math.floor(Math.random() * 0x7fff_ffff)
      for (const [index, value] of [ping, mark, window].entries()) question.writeUInt32LE(value, 12 + index * 4)
      xcb.sendEvent(connection, 0, window, 0, question)
      xcb.flush(connection)
      return isTold((type, event) => type === CLIENT_MESSAGE && event.readUInt32LE(16) === mark, patienceMs)
    },

    /** Hands a key stroke to this window alone, past those that the display keeps back. */
    sendKey(window: number, code: number, state: number): void {
      const { root } = treeOf(window)
      for (const [index, type] of KEY_EVENTS.entries()) {
        const event = Buffer.alloc(32)
        event.writeUInt8(type, 0)
        event.writeUInt8(code, 1)
        event.writeUInt32LE(root, 8)
        event.writeUInt32LE(window, 12)
        event.writeUInt16LE(state, 28)
        event.writeUInt8(1, 30)
        xcb.sendEvent(connection, 1, window, 1 << index, event)
      }
      xcb.flush(connection)
    },

    /** Until it is drawn, by default in the desktop's own colour, which is mostly a light one. `colour` is like "#0a0a0f". */
    fill(window: number, colour: string): void {
      const pixel = Buffer.alloc(4)
      pixel.writeUInt32LE((OPAQUE | Number.parseInt(colour.slice(1), 16)) >>> 0)
      xcb.changeAttributes(connection, window, BACKGROUND_ATTRIBUTE, pixel)
      // With its answer the display has taken the colour, and may show the window.
      this.isThere(window)
    },

    get isBroken(): boolean {
      return xcb.hasError(connection) !== 0
    },

    close: () => xcb.disconnect(connection),
  }
}

/** XCB, because it hands errors back; the older library ends the process when a window is gone. */
function bind(foreign: ForeignFunctions) {
  const xcb = foreign.load('libxcb.so.1')
  const cookie = foreign.struct({ sequence: 'uint32_t' })
  const ask = (name: string, ...values: string[]) => xcb.func(name, cookie, ['void *', ...values])
  const reply = (name: string) => xcb.func(name, 'void *', ['void *', cookie, 'void *'])
  return {
    foreign,
    // The process's own: Electron has replaced the C library's, which would end it over memory that isn't from there.
    free: foreign.load(null).func('void free(void *pointer)'),
    connect: xcb.func('void *xcb_connect(const char *name, void *screen)'),
    hasError: xcb.func('int xcb_connection_has_error(void *connection)'),
    getSetup: xcb.func('void *xcb_get_setup(void *connection)'),
    disconnect: xcb.func('void xcb_disconnect(void *connection)'),
    flush: xcb.func('int xcb_flush(void *connection)'),
    pollForEvent: xcb.func('void *xcb_poll_for_event(void *connection)'),
    generateId: xcb.func('uint32_t xcb_generate_id(void *connection)'),
    createWindow: ask(
      'xcb_create_window',
      ...['uint8_t', 'uint32_t', 'uint32_t', 'int16_t', 'int16_t', 'uint16_t', 'uint16_t', 'uint16_t', 'uint16_t'],
      ...['uint32_t', 'uint32_t', 'void *'],
    ),
    convertSelection: ask('xcb_convert_selection', 'uint32_t', 'uint32_t', 'uint32_t', 'uint32_t', 'uint32_t'),
    internAtom: ask('xcb_intern_atom', 'uint8_t', 'uint16_t', 'const char *'),
    internAtomReply: reply('xcb_intern_atom_reply'),
    getInputFocus: ask('xcb_get_input_focus'),
    getInputFocusReply: reply('xcb_get_input_focus_reply'),
    getSelectionOwner: ask('xcb_get_selection_owner', 'uint32_t'),
    getSelectionOwnerReply: reply('xcb_get_selection_owner_reply'),
    queryTree: ask('xcb_query_tree', 'uint32_t'),
    queryTreeReply: reply('xcb_query_tree_reply'),
    getProperty: ask('xcb_get_property', 'uint8_t', 'uint32_t', 'uint32_t', 'uint32_t', 'uint32_t', 'uint32_t'),
    getPropertyReply: reply('xcb_get_property_reply'),
    changeAttributes: ask('xcb_change_window_attributes', 'uint32_t', 'uint32_t', 'void *'),
    sendEvent: ask('xcb_send_event', 'uint8_t', 'uint32_t', 'uint32_t', 'void *'),
  }
}
