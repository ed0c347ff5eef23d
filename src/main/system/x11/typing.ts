import { setTimeout as pause } from 'node:timers/promises'
import { LONGEST_HOLD_MS, waitForModifiersReleased } from '../key-state.ts'
import { openX11Display } from './display.ts'
import { openX11Keyboard } from './keyboard.ts'

/**
 * From here to the last one come only media keys and free ones. All are written at once, with one notice:
 * at each, every program reads the whole keyboard again, and window managers stand still meanwhile.
 */
const FIRST_KEY = 136
const RETURN_KEYSYM = 0xff0d
const TAB_KEYSYM = 0xff09
const DELETE_KEYSYM = 0xffff
/** For programs that can't say when they have read their keys. */
const READING_TIME_MS = 120
/** A program that is busy for longer counts as hung. */
const PATIENCE_MS = 30_000
/**
 * So many keys go out before the program is waited for and the focus is looked at again. More wouldn't reach the display
 * at once, and a program that is killed meanwhile would leave one of them down, or Caps Lock off.
 */
const KEYS_AT_ONCE = 150
/** Stands for the key among the characters. */
const DELETE = 'Delete'
/** Marks a character that follows itself: it gets a key of its own. */
const TWIN = '\u0000'
const HAS_INPUT_METHOD = /@im=(?!none|local)./.test(process.env.XMODIFIERS ?? '')

/**
 * Types any text on an X display, whatever the keyboard layout: keys that the layout leaves free get
 * the text's characters, as many at a time as there are such keys. A program that is still reading the
 * last ones would find the next characters under them, so each group waits until it has.
 * `deletesAhead` presses Delete together with the end of the text: alone, it could meet what the user has gone on to.
 */
export async function typeOnX11(text: string, { deletesAhead = false } = {}): Promise<void> {
  const keyboard = openKeyboard()
  const display = openX11Display()
  const target = display?.focusedWindow() ?? null
  const catchUp = async () => {
    keyboard.flush()
    const hasCaughtUp = target === null ? null : await display?.hasCaughtUp(target, PATIENCE_MS)
    if (hasCaughtUp === false) throw new Error('the focused program does not read its keys')
    // An input method answers each key some time after the program has read it.
    if (!hasCaughtUp || HAS_INPUT_METHOD) await pause(READING_TIME_MS)
  }
  try {
    const characters = markTwins([...text.replace(/\r\n?/g, '\n')])
    if (deletesAhead) characters.push(DELETE)
    for (const group of groupByDistinct(characters, keyboard.freeKeys.length)) {
      const keys = new Map([...new Set(group)].map((character, index) => [character, keyboard.freeKeys[index] ?? 0]))
      keyboard.assign(new Map([...keys].map(([character, key]) => [key, keysymOf(character)])))
      // Editors know these by their places.
      keys.set('\n', keyboard.returnKey)
      keys.set(DELETE, keyboard.deleteKey)
      await catchUp()
      for (let typed = 0; typed < group.length; typed += KEYS_AT_ONCE) {
        const next = group.slice(typed, typed + KEYS_AT_ONCE).map((character) => keys.get(character) ?? 0)
        let isSent = false
        while (!isSent) {
          // Whoever dictates may hold the key for the next sentence by now.
          if (!(await waitForModifiersReleased(LONGEST_HOLD_MS))) throw new Error('a modifier key is still held')
          if (display && display.focusedWindow() !== target) throw new Error('another window has taken the focus')
          isSent = keyboard.pressIfFree(next, target)
        }
        await catchUp()
      }
    }
  } finally {
    keyboard.assign(new Map())
    keyboard.close()
    display?.close()
  }
}

/** Input methods of Korean, and keyboards with unusual keys, need those that a killed run has left with its characters. */
export function freeLeftKeysOnX11(): void {
  const keyboard = openKeyboard()
  if (keyboard.hasLeftKeys) keyboard.assign(new Map())
  keyboard.close()
}

/** With an input method Firefox takes a key that follows itself at once for the same stroke. */
function markTwins(characters: readonly string[]): string[] {
  let isTwin = false
  return characters.map((character, index) => {
    isTwin = HAS_INPUT_METHOD && !isTwin && character >= ' ' && character === characters[index - 1]
    return isTwin ? character + TWIN : character
  })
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
  // A Korean input method makes syllables of plain Latin letters, but lets their Unicode signs pass.
  return codePoint < 0x100 && !/[a-z]/i.test(character) ? codePoint : 0x1000000 + codePoint
}

/** Whether `keysymOf` may have answered it. */
function isCharacter(keysym: number): boolean {
  return (keysym >= 0x20 && keysym < 0x100) || keysym > 0x1000000 || keysym === TAB_KEYSYM
}

function openKeyboard() {
  const keyboard = openX11Keyboard()
  if (!keyboard) throw new Error('No X display can be opened')
  const { x11, display, firstKey } = keyboard
  const changeMapping = x11.func(
    'int XChangeKeyboardMapping(void *display, int first, int width, void *syms, int count)',
  )
  const closeDisplay = x11.func('int XCloseDisplay(void *display)')

  const all = keyboard.readMapping()
  const keyOf = (keysym: number) => firstKey + Math.floor(all.signs.indexOf(BigInt(keysym)) / all.width)
  const { count, width, signs } = keyboard.readMapping(FIRST_KEY)
  const freeKeys: number[] = []
  let hasLeftKeys = false
  for (let index = 0; index < count; index += 1) {
    const key = signs.subarray(index * width, (index + 1) * width)
    // A run that was ended while it typed has left its characters there. Displays repeat them for each layout.
    const isCharacterKey = key[0] === key[1] && isCharacter(Number(key[0]))
    if (isCharacterKey && key.subarray(2).every((sign) => sign === 0n || sign === key[0])) {
      key.fill(0n)
      hasLeftKeys = true
    }
    if (key.every((sign) => sign === 0n)) freeKeys.push(FIRST_KEY + index)
  }

  return {
    freeKeys,
    hasLeftKeys,
    returnKey: keyOf(RETURN_KEYSYM),
    deleteKey: keyOf(DELETE_KEYSYM),
    /** The same sign with and without Shift, so that a held Shift changes nothing. All others become free. */
    assign(keysyms: Map<number, number>): void {
      const changed = BigUint64Array.from(signs)
      for (const [key, keysym] of keysyms) {
        const place = (key - FIRST_KEY) * width
        changed.fill(BigInt(keysym), place, place + 2)
      }
      changeMapping(display, FIRST_KEY, width, changed, count)
    },
    /** False when a modifier went down or the focus went elsewhere at the last moment; nothing was pressed then. */
    pressIfFree: (keys: readonly number[], target: number | null) =>
      keyboard.undisturbed(() => {
        if (keyboard.isModifierDown() || (target !== null && keyboard.focusedWindow() !== target)) return false
        const type = () => {
          for (const key of keys) keyboard.press(key)
        }
        keyboard.withoutLocks(type, { capsLock: true })
        return true
      }),
    flush: () => keyboard.synchronise(),
    close: () => closeDisplay(display),
  }
}
