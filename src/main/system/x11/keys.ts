import type { ForeignFunctions } from '../foreign-functions.ts'
import { askX11Display } from './display.ts'
import { openKeyHolder } from './key-holder.ts'
import { openX11Keyboard } from './keyboard.ts'

const KEYSYMS = {
  BackSpace: 0xff08,
  Control: 0xffe3,
  Shift: 0xffe1,
  Insert: 0xff63,
  c: 0x63,
  v: 0x76,
  space: 0x20,
}
/** Where Korean layouts have the key that changes between Korean and English, and others the right Alt key. */
const [RIGHT_ALT, HANGUL, ALT_R, NOTHING] = [108, 0xff31, 0xffea, 0]
/** Device 3 is every display's core keyboard, which all real ones feed. */
const KEYBOARD_IDLE_COUNTER = 'DEVICEIDLETIME 3'
/** As a key event has them. */
const [SHIFT_HELD, CONTROL_HELD, LAYOUT_PLACE] = [1, 4, 13]
const MOST_LATE_ANSWERS = 5
type X11Key = keyof typeof KEYSYMS
type Shortcut = readonly X11Key[]
/** These do the same where the layout has no such letter, as a Russian or Greek one alone. */
const WITHOUT_LETTER: Partial<Record<X11Key, Shortcut>> = { c: ['Control', 'Insert'], v: ['Shift', 'Insert'] }

export interface PressOptions {
  /** Throws `UserIsTyping` instead if any key is down, or was touched since this moment of `performance.now()`. */
  unlessTypedSince?: number
  /** Keys that went down before don't matter. */
  mayHoldKeys?: boolean
  /** As `keepUserWaitingOnX11` from then on, where that is possible. */
  keepsUserWaiting?: boolean
}

/** Nothing was pressed: the keys of the user and of the program would have mixed. */
export class UserIsTyping extends Error {}

let keyboard: ReturnType<typeof open> | undefined

/**
 * Presses shortcuts, such as `['Control', 'v']`, one after the other. All of them reach the display at once: a key
 * that the user presses meanwhile comes before or after them, and is never one more key of the shortcut.
 * False when there is no such display, or its keyboard has no such key; nothing was pressed then.
 * Throws `UserIsTyping` while a modifier is held, which would make other shortcuts of them.
 */
export function pressOnX11(shortcuts: readonly Shortcut[], options: PressOptions = {}): boolean {
  keyboard ??= open()
  return keyboard?.press(shortcuts, options) ?? false
}

/**
 * What the user types reaches the application only at `letUserTypeOnX11`, or after a second. False when there is no such
 * display. Throws `UserIsTyping` as above, and while another program holds the keys.
 */
export function keepUserWaitingOnX11(options: PressOptions = {}): boolean {
  keyboard ??= open()
  keyboard?.keepUserWaiting(options)
  return keyboard !== undefined
}

/**
 * Hands Ctrl+V to the focused window itself, while the user's keys wait. Browsers take it; GTK's own fields don't.
 * The input hook doesn't hear it.
 */
export function handPasteOnX11(): void {
  keyboard ??= open()
  keyboard?.handPaste()
}

/** As `handPasteOnX11`, with a key that means nothing: a Korean input method ends its open syllable then. */
export function closeSyllableOnX11(): void {
  keyboard ??= open()
  keyboard?.closeSyllable()
}

export function letUserTypeOnX11(): void {
  keyboard?.letUserType()
}

/** Presses a key that means nothing to any program, and still counts as one. */
export function pressIdleKeyOnX11(): void {
  keyboard ??= open()
  keyboard?.pressIdleKey()
}

/** Whether the key that pastes writes a V in the layout in use. */
export function isPasteKeyLatinOnX11(): boolean {
  keyboard ??= open()
  return keyboard?.isPasteKeyLatin() ?? true
}

/** Whether it writes characters, or changes the typing mode, in the layout in use. */
export function isRightAltForTypingOnX11(): boolean {
  keyboard ??= open()
  return ![ALT_R, NOTHING, undefined].includes(keyboard?.rightAltSign())
}

/** Presses the right Alt key if it changes between Korean and English in the layout in use; else false. */
export function pressKoreanModeKeyOnX11(): boolean {
  keyboard ??= open()
  return keyboard?.pressKoreanModeKey() ?? false
}

/** Null when there is no such display. */
export function isModifierDownOnX11(): boolean | null {
  keyboard ??= open()
  return keyboard?.isModifierDown() ?? null
}

function open() {
  const keys = openX11Keyboard()
  if (!keys) return undefined
  const { foreign, display, firstKey } = keys

  const readSign = keys.x11.func(
    'unsigned long XkbKeycodeToKeysym(void *display, unsigned char key, unsigned int group, unsigned int level)',
  )
  /** Keys that are the same in all layouts may be there in the first one only. */
  const signOf = (code: number, layout: number) =>
    Number(readSign(display, code, layout, 0)) || Number(readSign(display, code, 0, 0))

  /**
   * Read each time: the user may have changed to another layout. With several layouts a sign stands on several keys,
   * and only that of the layout in use writes it: Ctrl+V of the other one may be this one's Ctrl+W.
   */
  const readKeys = () => {
    const { width, signs } = keys.readMapping()
    const layout = keys.readLayout()
    const keyAt = (place: number) => Math.floor(place / width)
    return (key: X11Key) => {
      const sign = BigInt(KEYSYMS[key])
      const first = signs.indexOf(sign)
      for (let place = first; place >= 0; place = signs.indexOf(sign, (keyAt(place) + 1) * width)) {
        if (signOf(firstKey + keyAt(place), layout) === KEYSYMS[key]) return firstKey + keyAt(place)
      }
      // A layout without Latin letters: programs take the key's sign in another one.
      return first < 0 ? 0 : firstKey + keyAt(first)
    }
  }
  const readShortcuts = (shortcuts: readonly Shortcut[]) => {
    const codeOf = readKeys()
    return shortcuts.map((shortcut) => {
      const missing = shortcut.find((key) => !codeOf(key))
      return ((missing && WITHOUT_LETTER[missing]) ?? shortcut).map(codeOf)
    })
  }

  const rightAltSign = () => signOf(RIGHT_ALT, keys.readLayout())

  const readIdleTime = bindIdleTime(foreign, display)
  const isTouchedSince = (moment: number) => {
    // On a busy machine the answer may come so late that it could mean either.
    for (let tries = 0; tries < MOST_LATE_ANSWERS; tries += 1) {
      const askedAt = performance.now()
      const idle = readIdleTime()
      // Both clocks are read in whole milliseconds.
      if (idle === null || idle + 1 >= performance.now() - moment) return false
      if (idle + 1 < askedAt - moment) return true
    }
    return true
  }

  const holder = openKeyHolder(keys)

  /** The last free one: typing gives characters to the first ones. */
  const findIdleKey = () => {
    const { count, width, signs } = keys.readMapping()
    for (let key = count - 1; key >= 0; key -= 1) {
      if (!signs.subarray(key * width, (key + 1) * width).some(Boolean)) return firstKey + key
    }
    return 0
  }

  /** The input hook reports a key some time after it went down. Nothing slow may come between this and the keys. */
  const requireRest = ({ unlessTypedSince, mayHoldKeys = false }: PressOptions) => {
    if (keys.isModifierDown()) throw new UserIsTyping()
    if (unlessTypedSince === undefined) return
    const isKeyDown = !mayHoldKeys && keys.readKeysDown().some(Boolean)
    if (isKeyDown || isTouchedSince(unlessTypedSince)) throw new UserIsTyping()
  }

  const hand = (code: number, held = CONTROL_HELD) => {
    const asked = askX11Display()
    const window = asked?.focusedWindow()
    if (code && window) asked?.sendKey(window, code, held | (keys.readLayout() << LAYOUT_PLACE))
  }

  return {
    isModifierDown: keys.isModifierDown,
    letUserType: holder.letGo,
    isPasteKeyLatin: () => signOf(readKeys()('v'), keys.readLayout()) === KEYSYMS.v,
    handPaste(): void {
      const codeOf = readKeys()
      if (codeOf('v')) hand(codeOf('v'))
      else hand(codeOf('Insert'), SHIFT_HELD)
    },
    closeSyllable: () => hand(findIdleKey()),
    rightAltSign,
    pressKoreanModeKey(): boolean {
      if (rightAltSign() !== HANGUL) return false
      keys.undisturbed(() => keys.press(RIGHT_ALT))
      return true
    },
    pressIdleKey(): void {
      keys.undisturbed(() => {
        const key = findIdleKey()
        if (key) keys.press(key)
      })
    },
    keepUserWaiting(options: PressOptions): void {
      keys.undisturbed(() => {
        requireRest(options)
        if (!holder.hold()) throw new UserIsTyping()
      })
    },
    press(shortcuts: readonly Shortcut[], options: PressOptions): boolean {
      const codes = readShortcuts(shortcuts)
      if (codes.flat().includes(0)) return false
      keys.undisturbed(() => {
        requireRest(options)
        keys.withoutLocks(() => {
          for (const shortcut of codes) keys.press(...shortcut)
        })
        if (options.keepsUserWaiting) holder.hold()
      })
      return true
    },
  }
}

/** How long no key has gone down or up, in milliseconds; null where the display doesn't count that. */
function bindIdleTime(foreign: ForeignFunctions, display: unknown): () => number | null {
  const extension = foreign.load('libXext.so.6')
  const value = foreign.struct({ high: 'int', low: 'unsigned int' })
  const counter = foreign.struct({ name: 'const char *', id: 'unsigned long', resolution: value })
  const numbers = [[0], [0]]
  const start = (name: string) =>
    extension.func(`int ${name}(void *display, _Out_ int *first, _Out_ int *second)`)(display, ...numbers)
  if (!start('XSyncQueryExtension') || !start('XSyncInitialize')) return () => null
  const count = [0]
  const list = extension.func('void *XSyncListSystemCounters(void *display, _Out_ int *count)')(display, count)
  const counters: { name: string; id: number | bigint }[] = foreign.decode(list, foreign.array(counter, count[0] ?? 0))
  extension.func('void XSyncFreeSystemCounterList(void *list)')(list)
  const id = counters.find(({ name }) => name === KEYBOARD_IDLE_COUNTER)?.id
  if (id === undefined) return () => null
  const query = extension.func('int XSyncQueryCounter(void *display, unsigned long counter, _Out_ uint32_t *value)')
  return () => {
    const answer = new Uint32Array(2)
    return query(display, id, answer) ? (answer[1] ?? 0) : null
  }
}
