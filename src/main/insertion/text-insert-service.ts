import { EventEmitter } from 'node:events'
import { withoutFullStop } from '../../shared/dictation/joined-text.ts'
import { ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import { PASTE_RELEASE_WAIT_MS } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import type { TypingGap } from '../system/typing-gap.ts'
import { warmUpPasteOffers } from '../system/win32/paste-offer.ts'
import { type PressOptions, UserIsTyping } from '../system/x11/keys.ts'
import { BEFORE_PASTE_MS, type BorrowedClipboard, borrowClipboard, notTaken } from './clipboard-paste.ts'
import {
  applyClipboardRestore,
  type ClipboardSnapshot,
  captureClipboard,
  planClipboardRestore,
} from './clipboard-snapshot.ts'
import type { FieldEditor } from './field-editor.ts'
import type { FocusedPlace } from './focused-place.ts'
import { hasFocus, realInsertPorts, requireFocus, type TextInsertPorts } from './insert-ports.ts'

export type InsertMethod = 'clipboard' | 'keyboard'

export interface InsertResult {
  /** False only when a replacement was skipped. */
  success: boolean
  /** The method really used. */
  method: InsertMethod
  /** In UTF-16 code units. */
  textLength: number
  durationMs: number
}

export interface ReplaceOptions {
  /** Asked right before keys are sent, which may be twice. */
  canApply?(): boolean
  /** Told right before keys are sent, which may be twice, how many. */
  beforeApply?(keys: number): void
  /** What is to be deleted; where it is known, many programs need no keys. */
  replaced?: string
  /** Skip the replacement if the user touches a key meanwhile, where the system tells. */
  unlessTyping?: boolean
  /** Until when `canApply` knows of all keys, by `performance.now()`; by default until now. */
  keysKnownUntil?(): number
  /** Skip the replacement unless it can go out as one batch. */
  requireAtomic?: boolean
  /** The user's keys wait already, and must all come behind the text. */
  keepsUserWaiting?: boolean
  /** An input-method composition is open at the caret. */
  commitComposition?: boolean
}

type InsertEvents = {
  'insert-started': [{ text: string; method: InsertMethod }]
  'insert-completed': [{ result: InsertResult }]
  'insert-failed': [{ error: VyraError; method: InsertMethod }]
  'clipboard-saved': [Record<string, never>]
  'clipboard-restored': [Record<string, never>]
}

const log = getLogger('TextInsertService')

const AFTER_COMMIT_MS = 15
/** That a paste presses. */
export const PASTE_KEYS = 2
/** The Space that ends a composition, and the deletion that takes it away again. */
const COMMIT_KEYS = 2

/**
 * Puts text into the application that has the focus. Everything that borrows the clipboard or sends
 * keys goes through one queue: two borrowings at once would give back each other's text.
 * Where a key of the user would mix with the program's (`UserIsTyping`), nothing is sent: an insertion begins anew, a
 * replacement is skipped.
 */
export class TextInsertService extends EventEmitter<InsertEvents> {
  readonly #ports: TextInsertPorts

  constructor(ports: Partial<TextInsertPorts> = {}) {
    super()
    this.#ports = { ...realInsertPorts(), ...ports }
  }

  /**
   * The text goes to whatever has the focus when its turn comes. Rejects with a `VyraError`; nothing was
   * inserted then, or only a part that must not be repeated.
   */
  insertText(text: string, method: InsertMethod = 'clipboard', options: InsertOptions = {}): Promise<InsertResult> {
    return this.runExclusive(() => this.#finish(this.#insert(text, method, options), text, method))
  }

  /** Deletes characters before the caret and inserts the text there. */
  replaceBeforeCaret(
    deleteCount: number,
    text: string,
    method: InsertMethod = 'clipboard',
    options: ReplaceOptions = {},
  ): Promise<InsertResult> {
    const target = this.#ports.focusedWindow()
    return this.runExclusive(() => this.#replace({ ...options, deleteCount, text, method, target }))
  }

  /** Until the returned function is called, or for a second, where the display can do so. */
  keepUserWaiting(): () => void {
    const { keyboard } = this.#ports
    try {
      if (this.#ports.fieldEditor() && keyboard.keepUserWaiting?.()) keyboard.closeSyllable?.()
    } catch (thrown) {
      if (!(thrown instanceof UserIsTyping)) throw thrown
    }
    return () => keyboard.letUserType?.()
  }

  /** Runs in its turn among the insertions. */
  readonly runExclusive = createQueue()

  /** Loads what writes and watches ahead of the first insertion. */
  async warmUp(): Promise<void> {
    await Promise.all([warmUpPasteOffers(), this.#ports.keyboard.warmUp?.()])
  }

  saveClipboard(): Promise<ClipboardSnapshot> {
    return captureClipboard(this.#ports.clipboard('clipboard'))
  }

  restoreClipboard(snapshot: ClipboardSnapshot): Promise<boolean> {
    return applyClipboardRestore(this.#ports.clipboard('clipboard'), planClipboardRestore(snapshot))
  }

  dispose(): void {
    this.removeAllListeners()
    log.info('TextInsertService disposed')
  }

  async #insert(text: string, method: InsertMethod, options: InsertOptions): Promise<InsertMethod> {
    const gap = options.join && this.#ports.typingGap()
    let used: InsertMethod | null = null
    while (!used) used = await this.#put(text, method, options, gap).catch(nullIfTyping)
    return used
  }

  async #put(
    said: string,
    method: InsertMethod,
    { join, longestHoldMs }: InsertOptions,
    gap: TypingGap | undefined,
  ): Promise<InsertMethod> {
    const { keyboard } = this.#ports
    if (!(await this.#areKeysFree(longestHoldMs))) {
      throw new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: a modifier key is still held')
    }
    if (this.#ports.isOutOfReach()) {
      throw new VyraError(
        ErrorCode.TextInsertFailed,
        'Text insert failed: the application runs with higher rights',
      ).because('error.insertionRights')
    }
    const target = this.#ports.focusedWindow()
    const isFollowed = (await gap?.wait()) ?? false
    // Both read the field, which has to answer only once then.
    const [place, { text: given, isSecret }] = await Promise.all([
      this.#ports.focusedPlace(),
      join ? join(isFollowed) : { text: said, isSecret: false },
    ])
    if (place === 'nowhere') throw notTaken()
    // The text follows whoever has gone to another window.
    if (gap && !hasFocus(this.#ports, target)) throw new UserIsTyping()
    this.emit('insert-started', { text: given, method })
    const isLine = place === 'terminal' || place === 'cell' || this.#ports.isTerminal()
    // With a full stop a number would be a text there.
    const text = isLine ? inOneLine(place === 'cell' ? withoutFullStop(given.trim()) : given) : given
    // In a cell the next letter would take the place of a pasted text, and clipboard managers may keep a password.
    const isOnlyTyped = place === 'cell' || isSecret
    const clipboard = await this.#borrowClipboard(text, isOnlyTyped ? 'keyboard' : method, target, place)
    // Pages take keys for commands.
    if (!clipboard && place === 'page') throw notTaken()
    try {
      await clipboard?.copyText()
      requireFocus(this.#ports, target)
      const pressOptions = gap?.pressOptions()
      if (clipboard) {
        clipboard.expectPaste()
        await keyboard.paste(clipboard.source, 0, pressOptions)
        await clipboard.untilPasted()
        return 'clipboard'
      }
      await keyboard.type(text, { deletesAhead: place === 'cell' })
      return 'keyboard'
    } finally {
      await this.#giveBack(clipboard)
    }
  }

  /** Through the field itself where that can be reached, else by keys: all in one batch where the system has those. */
  async #replace(given: Replacement): Promise<InsertResult> {
    const replacement = this.#ports.isTerminal() ? { ...given, text: inOneLine(given.text) } : given
    const { deleteCount, text, method, replaced, commitComposition = false } = replacement
    if (!(await this.#areKeysFree()) || !this.#mayApply(replacement)) return skipped(method)
    const editor = replaced === undefined ? null : this.#ports.fieldEditor()
    // A word whose last syllable is still open isn't known yet.
    if (editor && commitComposition) return skipped(method)
    if (editor) return this.#finish(this.#replaceInField(editor, replacement), text, method)

    const { keyboard } = this.#ports
    if (method === 'keyboard' && keyboard.replaceBeforeCaret) {
      const startedAt = performance.now()
      replacement.beforeApply?.(deleteCount + (commitComposition ? COMMIT_KEYS : 0))
      if (await keyboard.replaceBeforeCaret(deleteCount, text, { commitComposition })) {
        this.emit('insert-started', { text, method })
        return this.#complete(text, method, startedAt, `replaced atomically (-${deleteCount} / +${text.length}`)
      }
    }
    if (replacement.requireAtomic) return skipped(method)
    return this.#finish(this.#replaceByKeys(replacement), text, method)
  }

  async #replaceByKeys(replacement: Replacement): Promise<InsertMethod> {
    const { keyboard, wait } = this.#ports
    const { deleteCount, text, method, target, commitComposition = false } = replacement
    await keyboard.warmUp?.()
    const clipboard = await this.#borrowClipboard(text, method, target, 'field')
    try {
      await clipboard?.copyText()
      const keys = deleteCount + (commitComposition ? COMMIT_KEYS : 0) + (clipboard ? PASTE_KEYS : 0)
      let pressOptions = this.#begin(replacement, keys)
      this.emit('insert-started', { text, method })
      if (commitComposition) {
        await keyboard.commitComposition(pressOptions)
        await wait(AFTER_COMMIT_MS)
        requireFocus(this.#ports, target)
        // The Space was a key as well.
        pressOptions = {}
      }
      const deletions = commitComposition ? deleteCount + 1 : deleteCount
      if (clipboard) {
        clipboard.expectPaste()
        // With the deletion: a key that the user types between the two would land in front of the text.
        await keyboard.paste(clipboard.source, deletions, pressOptions)
        await clipboard.untilPasted()
        return 'clipboard'
      }
      await keyboard.backspace(deletions, pressOptions).catch(failBackspace)
      await wait(Math.min(90, Math.max(20, 2 * deleteCount)))
      requireFocus(this.#ports, target)
      await keyboard.type(text)
      return 'keyboard'
    } finally {
      await this.#giveBack(clipboard)
    }
  }

  /** While the text changes, what the user types waits. So nothing can come between, whatever the input method does. */
  async #replaceInField(editor: FieldEditor, replacement: Replacement): Promise<InsertMethod | null> {
    const { keyboard, wait } = this.#ports
    const { replaced = '', text, method, target, keepsUserWaiting = false } = replacement
    let clipboard: BorrowedClipboard | null = null
    try {
      const pressOptions = this.#begin(replacement, 0)
      keyboard.keepUserWaiting?.(pressOptions)
      const edit = await editor.replace(replaced, text)
      if (edit === 'refused') return null
      if (edit === 'done') {
        this.emit('insert-started', { text, method })
        return 'keyboard'
      }
      if (!keepsUserWaiting) {
        keyboard.letUserType?.()
        const early = (pressOptions.unlessTypedSince ?? 0) + edit.pasteAfterMs - performance.now()
        if (early > 0) await wait(early)
      }
      clipboard = await this.#borrowClipboard(text, 'clipboard', target, 'field')
      if (!clipboard) return null
      await clipboard.copyText()
      keyboard.keepUserWaiting?.(this.#begin(replacement, 0))
      if (replaced && !(await editor.select(replaced))) return null
      this.emit('insert-started', { text, method })
      clipboard.expectPaste()
      keyboard.handOverPaste?.()
      const isThere = await editor.awaits(text)
      // The user's next key would take the place of what is selected.
      if (!isThere) await editor.unselect()
      keyboard.letUserType?.()
      if (!isThere) await clipboard.untilPasted()
      return 'clipboard'
    } finally {
      keyboard.letUserType?.()
      await this.#giveBack(clipboard)
    }
  }

  #mayApply({ target, canApply }: Replacement): boolean {
    return hasFocus(this.#ports, target) && !this.#ports.isOutOfReach() && (canApply?.() ?? true)
  }

  /** Right before anything changes. Throws where it may no longer. */
  #begin(replacement: Replacement, keys: number): PressOptions {
    const { unlessTyping, keysKnownUntil, beforeApply } = replacement
    const unlessTypedSince = unlessTyping ? (keysKnownUntil?.() ?? performance.now()) : undefined
    requireFocus(this.#ports, replacement.target)
    if (!this.#mayApply(replacement)) throw new UserIsTyping()
    beforeApply?.(keys)
    return { unlessTypedSince }
  }

  /** Held modifiers would make other shortcuts of the keys, and an open menu would take them. */
  async #areKeysFree(longestHoldMs = PASTE_RELEASE_WAIT_MS): Promise<boolean> {
    if (!(await this.#ports.modifiersReleased(longestHoldMs))) return false
    if (this.#ports.closeMenu()) await this.#ports.wait(BEFORE_PASTE_MS)
    return true
  }

  /** Null where the text has to be typed. */
  async #borrowClipboard(
    text: string,
    method: InsertMethod,
    target: number | null,
    place: FocusedPlace,
  ): Promise<BorrowedClipboard | null> {
    const { keyboard } = this.#ports
    const source = keyboard.pasteSource ? keyboard.pasteSource() : 'clipboard'
    if (source === null || (method === 'keyboard' && source === 'clipboard')) return null
    const clipboard = await borrowClipboard(text, { target, source, place }, this.#ports)
    if (clipboard) this.emit('clipboard-saved', {})
    return clipboard
  }

  async #giveBack(clipboard: BorrowedClipboard | null): Promise<void> {
    if (await clipboard?.giveBack()) this.emit('clipboard-restored', {})
  }

  /** `change` answers by which method it was made, if at all. */
  async #finish(change: Promise<InsertMethod | null>, text: string, method: InsertMethod): Promise<InsertResult> {
    const startedAt = performance.now()
    try {
      const used = await change.catch(nullIfTyping)
      return used ? this.#complete(text, used, startedAt) : skipped(method)
    } catch (thrown) {
      const error = wrapError(thrown, ErrorCode.TextInsertFailed, 'Text insert failed')
      this.emit('insert-failed', { error, method })
      throw error
    }
  }

  #complete(text: string, method: InsertMethod, startedAt: number, how = `inserted (${text.length}`): InsertResult {
    const result = { success: true, method, textLength: text.length, durationMs: performance.now() - startedAt }
    this.emit('insert-completed', { result })
    log.info(`Text ${how} chars, ${Math.round(result.durationMs)}ms, ${method})`)
    return result
  }
}

const skipped = (method: InsertMethod): InsertResult => ({ success: false, method, textLength: 0, durationMs: 0 })

function nullIfTyping(thrown: unknown): null {
  if (thrown instanceof UserIsTyping) return null
  throw thrown
}

function failBackspace(thrown: unknown): never {
  if (thrown instanceof UserIsTyping) throw thrown
  throw wrapError(thrown, ErrorCode.TextInsertKeySimulationFailed, 'Backspace failed')
}

/**
 * In a terminal a line break is the Enter key, and would run what a model wrote before anybody has read it. In a
 * spreadsheet it leads to the next cell, whose text would be lost.
 */
function inOneLine(text: string): string {
  return text.replace(/\s*[\p{Cc}\u2028\u2029][\s\p{Cc}]*/gu, ' ')
}

interface InsertOptions {
  /**
   * Fits the text in where the user's typing leaves a gap for it, and tells whether that is in a password. The next
   * word may follow at once.
   */
  join?: (isFollowed: boolean) => Promise<{ text: string; isSecret: boolean }>
  /** How long the user may go on holding a modifier, with which nothing can be pasted. */
  longestHoldMs?: number
}

interface Replacement extends ReplaceOptions {
  deleteCount: number
  text: string
  method: InsertMethod
  /** The window that had the focus when it was asked for. */
  target: number | null
}

let service: TextInsertService | undefined

export function getTextInsertService(): TextInsertService {
  service ??= new TextInsertService()
  return service
}
