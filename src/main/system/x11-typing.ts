import { setTimeout as pause } from 'node:timers/promises'
import { loadForeignFunctions } from './foreign-functions.ts'
import { openX11Display } from './x11-display.ts'

const RETURN_KEYSYM = 0xff0d
const TAB_KEYSYM = 0xff09
/** For programs that can't say when they have read their keys. */
const READING_TIME_MS = 120

/**
 * Types any text on an X display, whatever the keyboard layout: keys that the layout leaves free get
 * the text's characters, as many at a time as there are such keys. A program that is still reading the
 * last ones would find the next characters under them, so each group waits until it has.
 */
export async function typeOnX11(text: string): Promise<void> {
  const keyboard = openKeyboard()
  const display = openX11Display()
  const target = display?.focusedWindow() ?? null
  const catchUp = async () => {
    keyboard.flush()
    if (target === null || !(await display?.hasCaughtUp(target))) await pause(READING_TIME_MS)
  }
  try {
    const characters = [...text.replace(/\r\n?/g, '\n')]
    for (const group of groupByDistinct(characters, keyboard.freeKeys.length)) {
      const keys = new Map([...new Set(group)].map((character, index) => [character, keyboard.freeKeys[index] ?? 0]))
      for (const [character, key] of keys) keyboard.assign(key, keysymOf(character))
      // Editors know the Enter key by its place.
      keys.set('\n', keyboard.returnKey)
      await catchUp()
      if (display && display.focusedWindow() !== target) throw new Error('another window has taken the focus')
      for (const character of group) keyboard.press(keys.get(character) ?? 0)
      await catchUp()
    }
  } finally {
    for (const key of keyboard.freeKeys) keyboard.assign(key, 0)
    keyboard.close()
    display?.close()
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
  if (character === '\n') return RETURN_KEYSYM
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
  const returnKey = firstKey + Math.floor(syms.findIndex((sym) => Number(sym) === RETURN_KEYSYM) / width)
  const freeKeys = Array.from({ length: count }, (_, index) => index)
    .filter((index) => syms.slice(index * width, (index + 1) * width).every((sym) => Number(sym) === 0))
    .map((index) => firstKey + index)

  return {
    freeKeys,
    returnKey,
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
