import { loadForeignFunctions } from '../foreign-functions.ts'

/** Shift, Lock, Control and five more. */
const ALL_MODIFIERS = 0xff
/** "The keyboard that everybody means". */
export const XKB_CORE_KEYBOARD = 0x100
/** Every display's own, which only programs press. */
const PROGRAMS_KEYBOARD = 5
/** Slow, bounce and sticky keys. */
const AIDS_FOR_HANDS = 2 | 4 | 8
const [CAPS_LOCK, NUM_LOCK] = [2, 16]
/** An `unsigned long`. */
const KEYSYM_SIZE = 8
/** `XkbStateRec`, and where it has the modifiers that are held and those that are locked. */
const [XKB_STATE_SIZE, HELD, LOCKED] = [32, 7, 9]

/** A connection that presses keys of an X display and knows what they write; null where there is none. */
export function openX11Keyboard() {
  const foreign = loadForeignFunctions()
  const x11 = foreign.load('libX11.so.6')
  const display: unknown = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) return null
  const test = foreign.load('libXtst.so.6')
  const fakeKey = test.func('int XTestFakeKeyEvent(void *display, unsigned int key, int down, unsigned long delay)')
  const askForKeys = test.func(
    'int XTestQueryExtension(void *display, _Out_ int *event, _Out_ int *error, _Out_ int *major, _Out_ int *minor)',
  )
  const synchronise = x11.func('int XSync(void *display, int discard)')
  const getMapping = x11.func(
    'void *XGetKeyboardMapping(void *display, unsigned char first, int count, _Out_ int *width)',
  )
  const free = x11.func('int XFree(void *data)')
  const queryKeys = x11.func('int XQueryKeymap(void *display, _Out_ uint8_t *keys)')
  const getFocus = x11.func('int XGetInputFocus(void *display, _Out_ unsigned long *window, _Out_ int *revertsTo)')
  const latchModifiers = x11.func(
    'int XkbLatchModifiers(void *display, unsigned int device, unsigned int affected, unsigned int latched)',
  )
  const lockModifiers = x11.func(
    'int XkbLockModifiers(void *display, unsigned int device, unsigned int affected, unsigned int locked)',
  )
  const changeAids = x11.func(
    'int XkbChangeEnabledControls(void *display, unsigned int device, unsigned int affected, unsigned int enabled)',
  )
  const getState = x11.func('int XkbGetState(void *display, unsigned int device, _Out_ uint8_t *state)')
  const readState = () => {
    const state = Buffer.alloc(XKB_STATE_SIZE)
    getState(display, XKB_CORE_KEYBOARD, state)
    return state
  }
  const holdOthers = x11.func('int XGrabServer(void *display)')
  const letOthersGoOn = x11.func('int XUngrabServer(void *display)')
  const root = x11.func('unsigned long XDefaultRootWindow(void *display)')(display)
  const [first, last] = [[0], [0]]
  x11.func('int XDisplayKeycodes(void *display, _Out_ int *first, _Out_ int *last)')(display, first, last)
  const firstKey = first[0] ?? 0

  const readKeysDown = () => {
    const keys = Buffer.alloc(32)
    queryKeys(display, keys)
    return keys
  }

  return {
    foreign,
    x11,
    display,
    root,
    firstKey,
    /** The signs of all keys from this one on, `width` for each key. */
    readMapping(from = firstKey): { count: number; width: number; signs: BigUint64Array } {
      const count = (last[0] ?? 0) - from + 1
      const widths = [0]
      const mapping = getMapping(display, from, count, widths)
      const width = widths[0] ?? 0
      const bytes: Uint8Array = foreign.decode(mapping, foreign.array('uint8_t', count * width * KEYSYM_SIZE))
      free(mapping)
      return { count, width, signs: new BigUint64Array(bytes.buffer) }
    },
    readKeysDown,
    isModifierDown: () => readState().readUInt8(HELD) !== 0,
    focusedWindow(): number {
      const window = [0]
      getFocus(display, window, [0])
      return Number(window[0])
    },
    /**
     * No other program can press a key or move the focus between what `work` looks at and what it sends.
     * It must ask nothing over another connection, which would wait for ever.
     */
    undisturbed<Result>(work: () => Result): Result {
      // The first key after those of another connection takes a lock, which a thread that opens one keeps until the
      // display answers it. Asked now, no key has to wait for that.
      askForKeys(display, [0], [0], [0], [0])
      holdOthers(display)
      // They swallow keys that are let go at once or pressed twice, and two keys at once switch sticky keys off.
      changeAids(display, PROGRAMS_KEYBOARD, AIDS_FOR_HANDS, 0)
      try {
        return work()
      } finally {
        letOthersGoOn(display)
        // Nobody reads the events of this connection.
        synchronise(display, 1)
      }
    },
    /** Presses these keys one after the other, and lets them go in the opposite order. */
    press(...keys: readonly number[]): void {
      // With sticky keys a modifier that was let go still counts for the next key, also that of a dictation.
      latchModifiers(display, XKB_CORE_KEYBOARD, ALL_MODIFIERS, 0)
      for (const key of keys) fakeKey(display, key, 1, 0)
      for (const key of keys.toReversed()) fakeKey(display, key, 0, 0)
    },
    /**
     * For `undisturbed` work. Sticky keys lock a modifier that is pressed twice, as that of two dictations. Under Caps
     * Lock programs make capitals of all letters, whatever their keys write.
     */
    withoutLocks(work: () => void, { capsLock = false } = {}): void {
      const mayStay = capsLock ? NUM_LOCK : NUM_LOCK | CAPS_LOCK
      const locked = readState().readUInt8(LOCKED) & ~mayStay
      if (locked) lockModifiers(display, XKB_CORE_KEYBOARD, locked, 0)
      work()
      if (locked) lockModifiers(display, XKB_CORE_KEYBOARD, locked, locked)
    },
    /** The place of the layout in use. */
    readLayout: () => readState().readUInt8(0),
    /** Returns once the display has got everything so far. */
    synchronise: () => void synchronise(display, 0),
  }
}
