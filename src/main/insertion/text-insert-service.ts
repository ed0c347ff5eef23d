import { EventEmitter } from 'node:events'
import { withoutFullStop } from '../../shared/dictation/joined-text.ts'
import { ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import { createQueue } from '../../shared/in-turn.ts'
import { PASTE_RELEASE_WAIT_MS } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import type { TypingGap } from '../system/typing-gap.ts'
import { warmUpPasteOffers } from '../system/win32/paste-offer.ts'
import { UserIsTyping } from '../system/x11/keys.ts'
import { BEFORE_PASTE_MS, type MakeRoom, notTaken, pasteText } from './clipboard-paste.ts'
import {
  applyClipboardRestore,
  type ClipboardSnapshot,
  captureClipboard,
  planClipboardRestore,
} from './clipboard-snapshot.ts'
import type { FieldEditor } from './field-editor.ts'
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
 */
export class TextInsertService extends EventEmitter<InsertEvents> {
  readonly #ports: TextInsertPorts
  readonly #borrowing = {
    onBorrowed: () => void this.emit('clipboard-saved', {}),
    onGivenBack: () => void this.emit('clipboard-restored', {}),
  }

  constructor(ports: Partial<TextInsertPorts> = {}) {
    super()
    this.#ports = { ...realInsertPorts(), ...ports }
  }

  /**
   * The text goes to whatever has the focus when its turn comes. Rejects with a `VyraError`; nothing was
   * inserted then, or only a part that must not be repeated.
   */
  insertText(
    text: string,
    method: InsertMethod = 'clipboard',
    options: Pick<InsertOptions, 'longestHoldMs' | 'join'> = {},
  ): Promise<InsertResult> {
    return this.runExclusive(() => this.#insert(text, method, options))
  }

  /** Deletes characters before the caret and inserts the text there. */
  replaceBeforeCaret(
    deleteCount: number,
    text: string,
    method: InsertMethod = 'clipboard',
    options: ReplaceOptions = {},
  ): Promise<InsertResult> {
    const target = this.#ports.focusedWindow()
    return this.runExclusive(() => this.#replace(deleteCount, text, method, options, target))
  }

  /** Puts it in front of all that the user has typed since `keepUserWaiting`; skipped where the field takes no text so. */
  insertAhead(text: string): Promise<InsertResult> {
    return this.replaceBeforeCaret(0, text, 'clipboard', { replaced: '', keepsUserWaiting: true })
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

  async #insert(text: string, method: InsertMethod, given: InsertOptions = {}): Promise<InsertResult> {
    const startedAt = performance.now()
    const options = { ...given, gap: given.join && this.#ports.typingGap() }
    try {
      let used: InsertMethod | undefined
      while (!used) {
        used = await this.#put(text, method, options).catch((thrown) => {
          // Held down just before the keys were to go, by someone who goes on dictating. Nothing has been sent.
          if (!options.makeRoom && thrown instanceof UserIsTyping) return undefined
          throw thrown
        })
      }
      return this.#complete(text, used, startedAt, (milliseconds) => {
        log.info(`Text inserted (${text.length} chars, ${milliseconds}ms, ${used})`)
      })
    } catch (thrown) {
      if (thrown instanceof UserIsTyping) throw thrown
      const error = wrapError(thrown, ErrorCode.TextInsertFailed, 'Text insert failed')
      this.emit('insert-failed', { error, method })
      throw error
    }
  }

  async #put(
    said: string,
    method: InsertMethod,
    {
      meantFor,
      join,
      gap,
      makeRoom = async () => ({
        deleteCount: 0,
        keepsUserWaiting: this.#ports.keyboard.letUserType !== undefined,
        ...gap?.pressOptions(),
      }),
      longestHoldMs = PASTE_RELEASE_WAIT_MS,
      isTyped = true,
    }: InsertOptions,
  ): Promise<InsertMethod> {
    // A shortcut still held would make another one of the paste, which then pastes nothing.
    if (!(await this.#ports.modifiersReleased(longestHoldMs))) {
      throw new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: a modifier key is still held')
    }
    if (this.#ports.isOutOfReach()) {
      throw new VyraError(
        ErrorCode.TextInsertFailed,
        'Text insert failed: the application runs with higher rights',
      ).because('error.insertionRights')
    }
    if (this.#ports.closeMenu()) await this.#ports.wait(BEFORE_PASTE_MS)
    const target = meantFor ?? this.#ports.focusedWindow()
    const { keyboard } = this.#ports
    const isFollowed = (await gap?.wait()) ?? false
    // Both read the field, which has to answer only once then.
    const [place, { text: given, isSecret }] = await Promise.all([
      // What is replaced was read there just now.
      meantFor === undefined ? this.#ports.focusedPlace() : ('field' as const),
      join ? join(isFollowed) : { text: said, isSecret: false },
    ])
    if (place === 'nowhere') throw notTaken()
    // The text follows who has gone to another window.
    if (gap && !hasFocus(this.#ports, target)) throw new UserIsTyping()
    this.emit('insert-started', { text: given, method })
    const isLine = place === 'terminal' || place === 'cell' || this.#ports.isTerminal()
    // With a full stop a number would be a text there.
    const text = isLine ? inOneLine(place === 'cell' ? withoutFullStop(given.trim()) : given) : given
    const source = keyboard.pasteSource ? keyboard.pasteSource() : 'clipboard'
    // In a cell the next letter would take the place of a pasted text, and clipboard managers may keep a password.
    const isOnlyTyped = place === 'cell' || isSecret
    const pastes = source !== null && ((method === 'clipboard' && !isOnlyTyped) || source === 'selection')
    const paste = { target, source: source ?? 'clipboard', place, makeRoom, ...this.#borrowing }
    if (pastes && (await pasteText(text, paste, this.#ports))) return 'clipboard'
    // What is selected for a paste alone would be written over key by key.
    if (!isTyped) throw new UserIsTyping()
    // Pages take keys for commands.
    if (place === 'page') throw notTaken()
    const typed = await this.#type(text, target, makeRoom)
    if (place === 'cell') await keyboard.deleteAhead?.()
    return typed
  }

  async #type(text: string, target: number | null, makeRoom: MakeRoom): Promise<InsertMethod> {
    requireFocus(this.#ports, target)
    const { deleteCount, unlessTypedSince } = await makeRoom()
    if (deleteCount > 0) await this.#ports.keyboard.backspace(deleteCount, { unlessTypedSince })
    await this.#ports.keyboard.type(text)
    return 'keyboard'
  }

  async #replace(
    deleteCount: number,
    text: string,
    method: InsertMethod,
    options: ReplaceOptions,
    target: number | null,
  ): Promise<InsertResult> {
    const { keyboard, wait } = this.#ports
    const skipped: InsertResult = { success: false, method, textLength: 0, durationMs: 0 }
    const mayApply = () =>
      hasFocus(this.#ports, target) && !this.#ports.isOutOfReach() && (options.canApply?.() ?? true)
    const { commitComposition = false } = options
    // Ctrl would make each deletion take a whole word.
    if (!(await this.#ports.modifiersReleased(PASTE_RELEASE_WAIT_MS))) return skipped
    const unlessTypedSince = options.unlessTyping ? (options.keysKnownUntil?.() ?? performance.now()) : undefined
    if (!mayApply()) return skipped
    const editor = options.replaced === undefined ? null : this.#ports.fieldEditor()
    // A word whose last syllable is still open isn't known yet.
    if (editor && commitComposition) return skipped
    if (editor) return this.#replaceInField(text, options, { editor, target, mayApply, unlessTypedSince, skipped })
    const keys = deleteCount + (commitComposition ? COMMIT_KEYS : 0) + (method === 'clipboard' ? PASTE_KEYS : 0)
    if (method === 'keyboard' && keyboard.replaceBeforeCaret) {
      const startedAt = performance.now()
      options.beforeApply?.(keys)
      const typed = this.#ports.isTerminal() ? inOneLine(text) : text
      if (await keyboard.replaceBeforeCaret(deleteCount, typed, { commitComposition })) {
        this.emit('insert-started', { text, method })
        return this.#complete(text, 'keyboard', startedAt, (milliseconds) => {
          log.info(`Text replaced atomically (-${deleteCount} / +${text.length} chars, ${milliseconds}ms, keyboard)`)
        })
      }
    }
    if (options.requireAtomic) return skipped

    const makeRoom: MakeRoom = async () => {
      if (!mayApply()) throw new UserIsTyping()
      options.beforeApply?.(keys)
      // An editor fetches the text some time after the keys, and would put what is typed meanwhile in front of it.
      const keepsUserWaiting = options.unlessTyping
      if (!commitComposition || !keyboard.commitComposition) return { deleteCount, unlessTypedSince, keepsUserWaiting }
      await keyboard.commitComposition({ unlessTypedSince })
      await wait(AFTER_COMMIT_MS)
      // The Space is there now, and has to go.
      return { deleteCount: deleteCount + 1, keepsUserWaiting }
    }
    try {
      await keyboard.warmUp?.()
      if (method === 'clipboard') return await this.#insert(text, method, { meantFor: target, makeRoom })
      const room = await makeRoom()
      await keyboard.backspace(room.deleteCount, { unlessTypedSince: room.unlessTypedSince })
    } catch (thrown) {
      if (thrown instanceof UserIsTyping) return skipped
      throw wrapError(thrown, ErrorCode.TextInsertKeySimulationFailed, 'Backspace failed')
    }
    await wait(Math.min(90, Math.max(20, 2 * deleteCount)))
    return this.#insert(text, method, { meantFor: target })
  }

  /** While it lasts, what the user types waits. So nothing can come between, whatever the input method does. */
  async #replaceInField(text: string, options: ReplaceOptions, field: FieldReplacement): Promise<InsertResult> {
    const { replaced = '', beforeApply, keepsUserWaiting = false } = options
    const { editor, target, mayApply, unlessTypedSince, skipped } = field
    const startedAt = performance.now()
    const { keyboard, wait } = this.#ports
    const begin = () => {
      if (!mayApply()) throw new UserIsTyping()
      keyboard.keepUserWaiting?.({ unlessTypedSince })
    }
    const makeRoom: MakeRoom = async () => {
      begin()
      beforeApply?.(0)
      if (replaced && !(await editor.select(replaced))) {
        keyboard.letUserType?.()
        throw new UserIsTyping()
      }
      const deliver = async () => {
        keyboard.handOverPaste?.()
        const isThere = await editor.awaits(text)
        if (!isThere) await editor.unselect()
        keyboard.letUserType?.()
        return isThere
      }
      return { deleteCount: 0, deliver }
    }
    try {
      begin()
      beforeApply?.(0)
      const edit = await editor.replace(replaced, text)
      if (!keepsUserWaiting) keyboard.letUserType?.()
      if (edit === 'refused') return skipped
      if (edit !== 'done') {
        const early = (unlessTypedSince ?? 0) + edit.pasteAfterMs - performance.now()
        if (early > 0 && !keepsUserWaiting) await wait(early)
        return await this.#insert(text, 'clipboard', { meantFor: target, makeRoom, isTyped: false })
      }
      this.emit('insert-started', { text, method: 'keyboard' })
      return this.#complete(text, 'keyboard', startedAt, (milliseconds) => {
        log.info(`Text replaced in its field (+${text.length} chars, ${milliseconds}ms)`)
      })
    } catch (thrown) {
      if (thrown instanceof UserIsTyping) return skipped
      throw thrown
    } finally {
      keyboard.letUserType?.()
    }
  }

  #complete(
    text: string,
    method: InsertMethod,
    startedAt: number,
    announce: (milliseconds: number) => void,
  ): InsertResult {
    const result = { success: true, method, textLength: text.length, durationMs: performance.now() - startedAt }
    this.emit('insert-completed', { result })
    announce(Math.round(result.durationMs))
    return result
  }
}

/**
 * In a terminal a line break is the Enter key, and would run what a model wrote before anybody has read it. In a
 * spreadsheet it leads to the next cell, whose text would be lost.
 */
function inOneLine(text: string): string {
  return text.replace(/\s*[\p{Cc}\u2028\u2029][\s\p{Cc}]*/gu, ' ')
}

interface FieldReplacement {
  editor: FieldEditor
  target: number | null
  mayApply: () => boolean
  unlessTypedSince: number | undefined
  skipped: InsertResult
}

interface InsertOptions {
  /**
   * Fits the text in where the user's typing leaves a gap for it, and tells whether that is in a password. The next
   * word may follow at once.
   */
  join?: (isFollowed: boolean) => Promise<{ text: string; isSecret: boolean }>
  gap?: TypingGap
  /** The window; by default the one that has the focus when the keys are free. */
  meantFor?: number | null
  makeRoom?: MakeRoom
  /** Whether the text may come by keys where it can't be pasted. */
  isTyped?: boolean
  /** How long the user may go on holding a modifier, with which nothing can be pasted. */
  longestHoldMs?: number
}

let service: TextInsertService | undefined

export function getTextInsertService(): TextInsertService {
  service ??= new TextInsertService()
  return service
}
