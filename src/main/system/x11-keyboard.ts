import { loadForeignFunctions } from './foreign-functions.ts'

/** A connection that presses keys of an X display and knows what they write; null where there is none. */
export function openX11Keyboard() {
  const foreign = loadForeignFunctions()
  const x11 = foreign.load('libX11.so.6')
  const display: unknown = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) return null
  const fakeKey = foreign
    .load('libXtst.so.6')
    .func('int XTestFakeKeyEvent(void *display, unsigned int key, int down, unsigned long delay)')
  const synchronise = x11.func('int XSync(void *display, int discard)')
  const getMapping = x11.func(
    'void *XGetKeyboardMapping(void *display, unsigned char first, int count, _Out_ int *width)',
  )
  const free = x11.func('int XFree(void *data)')
  const [first, last] = [[0], [0]]
  x11.func('int XDisplayKeycodes(void *display, _Out_ int *first, _Out_ int *last)')(display, first, last)
  const firstKey = first[0] ?? 0

  return {
    foreign,
    x11,
    display,
    firstKey,
    /** The signs of all keys from this one on, `width` for each key. */
    readMapping(from = firstKey): { count: number; width: number; signs: BigUint64Array } {
      const count = (last[0] ?? 0) - from + 1
      const widths = [0]
      const mapping = getMapping(display, from, count, widths)
      const width = widths[0] ?? 0
      const signs: (number | bigint)[] = foreign.decode(mapping, foreign.array('unsigned long', count * width))
      free(mapping)
      return { count, width, signs: BigUint64Array.from(signs, BigInt) }
    },
    /** Presses these keys one after the other, and lets them go in the opposite order. */
    press(...keys: readonly number[]): void {
      for (const key of keys) fakeKey(display, key, 1, 0)
      for (const key of keys.toReversed()) fakeKey(display, key, 0, 0)
    },
    /** Returns once the display has got everything so far. */
    synchronise: ({ discardsEvents = false } = {}) => void synchronise(display, discardsEvents ? 1 : 0),
  }
}
