import { setTimeout as pause } from 'node:timers/promises'
import { loadForeignFunctions } from './foreign-functions.ts'

const RETURN_KEYSYM = 0xff0d
const TAB_KEYSYM = 0xff09
/** Keys of a group that are still unread when the next group takes their place would type its characters. */
const READING_TIME_MS = 40

/**
 * Types any text on an X display, whatever the keyboard layout: keys that the layout leaves free get
 * the text's characters, as many at a time as there are such keys.
 */
export async function typeOnX11(text: string): Promise<void> {
  const display = openKeyboard()
  try {
    const groups = groupByDistinct([...text.replaceAll('\r\n', '\n')], display.freeKeys.length)
    for (const group of groups) {
      const keys = new Map([...new Set(group)].map((character, index) => [character, display.freeKeys[index] ?? 0]))
      for (const [character, key] of keys) display.assign(key, keysymOf(character))
      display.flush()
      await pause(READING_TIME_MS / 4)
      for (const character of group) display.press(keys.get(character) ?? 0)
      display.flush()
      await pause(READING_TIME_MS)
    }
  } finally {
    for (const key of display.freeKeys) display.assign(key, 0)
    display.close()
  }
}

function groupByDistinct(characters: readonly string[], limit: number): string[][] {
  if (limit === 0) throw new Error('The keyboard layout has no free key')
  const groups: string[][] = []
  let distinct = new Set<string>()
  for (const character of characters) {
    if (groups.length === 0 || (!distinct.has(character) && distinct.size === limit)) {
      groups.push([])
      distinct = new Set()
    }
    distinct.add(character)
    groups.at(-1)?.push(character)
  }
  return groups
}

function keysymOf(character: string): number {
  if (character === '\n' || character === '\r') return RETURN_KEYSYM
  if (character === '\t') return TAB_KEYSYM
  const codePoint = character.codePointAt(0) ?? 0
  return codePoint < 0x100 ? codePoint : 0x1000000 + codePoint
}

function openKeyboard() {
  const foreign = loadForeignFunctions()
  const x11 = foreign.load('libX11.so.6')
  const fakeKey = foreign
    .load('libXtst.so.6')
    .func('int XTestFakeKeyEvent(void *display, unsigned int key, int down, unsigned long delay)')
  const changeMapping = x11.func(
    'int XChangeKeyboardMapping(void *display, int first, int width, void *syms, int count)',
  )
  const synchronise = x11.func('int XSync(void *display, int discard)')
  const closeDisplay = x11.func('int XCloseDisplay(void *display)')

  const display = x11.func('void *XOpenDisplay(const char *name)')(null)
  if (!display) throw new Error('No X display can be opened')
  const first = [0]
  const last = [0]
  x11.func('int XDisplayKeycodes(void *display, _Out_ int *first, _Out_ int *last)')(display, first, last)
  const firstKey = first[0] ?? 0
  const count = (last[0] ?? 0) - firstKey + 1
  const widths = [0]
  const mapping = x11.func(
    'void *XGetKeyboardMapping(void *display, unsigned char first, int count, _Out_ int *width)',
  )(display, firstKey, count, widths)
  const width = widths[0] ?? 0
  const syms = Array.from<number | bigint>(foreign.decode(mapping, foreign.array('unsigned long', count * width)))
  x11.func('int XFree(void *data)')(mapping)
  const freeKeys = Array.from({ length: count }, (_, index) => index)
    .filter((index) => syms.slice(index * width, (index + 1) * width).every((sym) => Number(sym) === 0))
    .map((index) => firstKey + index)

  return {
    freeKeys,
    /** The same sign with and without Shift, so that a held Shift or Caps Lock changes nothing. */
    assign(key: number, keysym: number): void {
      const both = Buffer.alloc(16)
      both.writeBigUInt64LE(BigInt(keysym), 0)
      both.writeBigUInt64LE(BigInt(keysym), 8)
      changeMapping(display, key, 2, both, 1)
    },
    press(key: number): void {
      fakeKey(display, key, 1, 0)
      fakeKey(display, key, 0, 0)
    },
    flush: () => synchronise(display, 0),
    close: () => closeDisplay(display),
  }
}
