import { classifyKeyStroke, isTypingKind, type KeyKind } from '../../shared/typing/key-kinds.ts'
import { keysHeardUntil, onGlobalInput } from './global-input-hook.ts'
import { uiohookCodeToVk } from './key-codes.ts'
import { steadyNow } from './steady-clock.ts'
import { type PressOptions, UserIsTyping } from './x11/keys.ts'

/** Nobody who is writing a word rests for so long within it. */
const PAUSE_MS = 1000
/** Some languages have no blanks. */
const LONGEST_WAIT_MS = 10_000
const LOOK_EVERY_MS = 5
const PARTS_OF_WORDS: ReadonlySet<KeyKind> = new Set(['letter', 'digit', 'ime'] satisfies KeyKind[])

/** Where a text can come without tearing what the user is typing. */
export interface TypingGap {
  /** Answers whether the next word follows at once, behind a blank that has been typed already. */
  wait(): Promise<boolean>
  /** Throws `UserIsTyping` when it is over. */
  pressOptions(): PressOptions
}

let isFollowing = false
let typedAt = Number.NEGATIVE_INFINITY
let strokes = 0
/** Behind a sign another sentence may begin, and only the text itself tells. */
let lastTyped: 'word' | 'blank' | 'other' = 'other'

export function followTyping(): void {
  if (isFollowing) return
  isFollowing = true
  onGlobalInput('keydown', ({ keycode, ctrlKey, altKey, metaKey, shiftKey }) => {
    // The program presses keys of its own under the held one of a dictation.
    if (keycode === 0 && altKey) return
    const vk = uiohookCodeToVk(keycode)
    // With Alt some keyboards write signs, and Windows shows Ctrl beside it.
    const held = { ctrl: ctrlKey === true && !altKey, alt: false, meta: metaKey === true, shift: shiftKey === true }
    const kind = vk === null ? 'ime' : classifyKeyStroke(vk, held)
    if (kind === 'modifier') return
    // With Shift it changes the typing mode of some input methods.
    const isBlank = kind === 'space' && !held.shift
    const isBehindWord = isBlank && lastTyped !== 'other'
    lastTyped = PARTS_OF_WORDS.has(kind) && !altKey ? 'word' : isBehindWord ? 'blank' : 'other'
    strokes += 1
    typedAt = isTypingKind(kind) || kind === 'enter' ? steadyNow() : Number.NEGATIVE_INFINITY
  })
  onGlobalInput('mousedown', () => {
    lastTyped = 'other'
    typedAt = Number.NEGATIVE_INFINITY
  })
}

/** Whoever begins to speak goes on typing only with the next key. */
export function restTyping(): void {
  typedAt = Number.NEGATIVE_INFINITY
}

export function openTypingGap(): TypingGap {
  let deadline = Number.POSITIVE_INFINITY
  let strokesBefore = 0
  return {
    async wait() {
      deadline = Math.min(deadline, steadyNow() + LONGEST_WAIT_MS)
      const isResting = () => steadyNow() - typedAt >= PAUSE_MS
      while (lastTyped !== 'blank' && !isResting() && steadyNow() < deadline) {
        await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS))
      }
      strokesBefore = strokes
      return !isResting()
    },
    pressOptions() {
      if (steadyNow() >= deadline) return {}
      if (strokes !== strokesBefore) throw new UserIsTyping()
      return { unlessTypedSince: keysHeardUntil(), mayHoldKeys: true }
    },
  }
}
