import { EventEmitter } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { causeOf, ErrorCode, VyraError, wrapError } from '../../shared/errors.ts'
import { focusedWindowCaughtUp, getFocusedWindow, watchPaste } from '../system/focused-window.ts'
import { closeForegroundMenu, isForegroundOutOfReach } from '../system/foreground-window.ts'
import { PASTE_RELEASE_WAIT_MS, waitForModifiersReleased } from '../system/key-state.ts'
import { getLogger } from '../system/logger.ts'
import { type KeyboardPort, NutKeyboardPort, type PasteSource } from '../system/synthetic-keys.ts'
import { offerOnWindows, warmUpPasteOffers } from '../system/win32-paste-offer.ts'
import { type PressOptions, UserIsTyping } from '../system/x11-keys.ts'
import type { PasteWatch } from '../system/x11-paste-watch.ts'
import {
  applyClipboardRestore,
  type ClipboardPort,
  type ClipboardRestorePlan,
  type ClipboardSnapshot,
  captureClipboard,
  planClipboardRestore,
  shellClipboardPort,
} from './clipboard-snapshot.ts'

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
  /** Told right before keys are sent, which may be twice. */
  beforeApply?(): void
  /** Skip the replacement if the user touches a key meanwhile, where the system tells. */
  unlessTyping?: boolean
  /** Skip the replacement unless it can go out as one batch. */
  requireAtomic?: boolean
  /** An input-method composition is open at the caret. */
  commitComposition?: boolean
}

export interface TextInsertPorts {
  clipboard(source: PasteSource): ClipboardPort
  keyboard: KeyboardPort
  wait(milliseconds: number): Promise<void>
  focusedWindow(): number | null
  /** False when the focused application doesn't get to the keys sent so far; null when it can't be asked. */
  caughtUp(): Promise<boolean | null>
  /** Whether the system keeps keys from the focused application. */
  isOutOfReach(): boolean
  /** Whether there was one that would have taken the text. */
  closeMenu(): boolean
  /** Copies it where its fetching can only be seen so. */
  offerText(text: string): Promise<PasteWatch | null>
  watchPaste(window: number | null, source: PasteSource): PasteWatch | null
  /** False when the user doesn't let them go. */
  modifiersReleased(limitMs: number): Promise<boolean>
}

type InsertEvents = {
  'insert-started': [{ text: string; method: InsertMethod }]
  'insert-completed': [{ result: InsertResult }]
  'insert-failed': [{ error: VyraError; method: InsertMethod }]
  'clipboard-saved': [Record<string, never>]
  'clipboard-restored': [Record<string, never>]
}

const log = getLogger('TextInsertService')

export const BEFORE_PASTE_MS = 20
const BEFORE_RESTORE_MS = 250
const AFTER_COMMIT_MS = 15
/** Until the text is there. */
const AFTER_FETCH_MS = 30
/** Once a clipboard manager has fetched the text, Windows tells of nobody else who does. */
const UNSEEN_FETCH_MS = 750
/** For a program that reads its input, but is too busy to paste. */
const PASTE_PATIENCE_MS = 5000

/**
 * Puts text into the application that has the focus. Everything that borrows the clipboard or sends
 * keys goes through one queue: two borrowings at once would give back each other's text.
 */
export class TextInsertService extends EventEmitter<InsertEvents> {
  readonly #ports: TextInsertPorts
  #tail: Promise<unknown> = Promise.resolve()

  constructor(ports: Partial<TextInsertPorts> = {}) {
    super()
    this.#ports = {
      clipboard: shellClipboardPort,
      keyboard: new NutKeyboardPort(),
      wait: (milliseconds) => pause(milliseconds),
      focusedWindow: getFocusedWindow,
      caughtUp: () => focusedWindowCaughtUp(),
      isOutOfReach: isForegroundOutOfReach,
      closeMenu: closeForegroundMenu,
      offerText: offerOnWindows,
      watchPaste,
      modifiersReleased: waitForModifiersReleased,
      ...ports,
    }
  }

  /**
   * The text goes to whatever has the focus when its turn comes. Rejects with a `VyraError`; nothing was
   * inserted then, or only a part that must not be repeated.
   */
  insertText(
    text: string,
    method: InsertMethod = 'clipboard',
    options: Pick<Place, 'longestHoldMs'> = {},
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

  /** Runs in its turn among the insertions. */
  runExclusive<Answer>(operation: () => Promise<Answer>): Promise<Answer> {
    const turn = this.#tail.then(operation)
    this.#tail = turn.catch(() => {})
    return turn
  }

  /** Loads the keyboard library ahead of the first insertion. */
  async warmUp(): Promise<void> {
    warmUpPasteOffers()
    await this.#ports.keyboard.warmUp?.()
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

  async #insert(text: string, method: InsertMethod, place: Place = {}): Promise<InsertResult> {
    const startedAt = performance.now()
    this.emit('insert-started', { text, method })
    try {
      let used: InsertMethod | undefined
      while (!used) {
        used = await this.#put(text, method, place).catch((thrown) => {
          // Held down just before the keys were to go, by someone who goes on dictating. Nothing has been sent.
          if (!place.makeRoom && thrown instanceof UserIsTyping) return undefined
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
    text: string,
    method: InsertMethod,
    { meantFor, makeRoom = async () => ({ deleteCount: 0 }), longestHoldMs = PASTE_RELEASE_WAIT_MS }: Place,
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
    const source = keyboard.pasteSource ? keyboard.pasteSource() : 'clipboard'
    const pastes = source !== null && (method === 'clipboard' || source === 'selection')
    return pastes ? this.#paste(text, target, source, makeRoom) : this.#type(text, target, makeRoom)
  }

  async #type(text: string, target: number | null, makeRoom: MakeRoom): Promise<InsertMethod> {
    this.#assertFocus(target)
    const { deleteCount, unlessTypedSince } = await makeRoom()
    if (deleteCount > 0) await this.#ports.keyboard.backspace(deleteCount, { unlessTypedSince })
    await this.#ports.keyboard.type(text)
    return 'keyboard'
  }

  async #paste(text: string, target: number | null, source: PasteSource, makeRoom: MakeRoom): Promise<InsertMethod> {
    this.#assertFocus(target)
    const { keyboard, wait } = this.#ports
    const clipboard = this.#ports.clipboard(source)
    const plan = planClipboardRestore(await captureClipboard(clipboard))
    if (plan.kind === 'unrestorable') {
      log.info(`Clipboard cannot be restored (formats=${plan.formats.join(',') || '?'}); typing instead`)
      return this.#type(text, target, makeRoom)
    }
    this.emit('clipboard-saved', {})
    let watch: PasteWatch | null = null
    let mayStillPaste = false
    try {
      const offer = await this.#ports.offerText(text)
      if (!offer) await clipboard.writeText(text)
      const waiting = wait(BEFORE_PASTE_MS)
      watch = offer ?? this.#ports.watchPaste(target, source)
      await waiting
      this.#assertFocus(target)
      const { deleteCount, ...options } = await makeRoom()
      const letUserType = () => {
        if (options.keepsUserWaiting) void wait(AFTER_FETCH_MS).then(() => keyboard.letUserType?.())
      }
      watch?.keysSent(letUserType)
      // With the deletion: a key that the user types between the two would land in front of the text.
      await keyboard.paste(source, deleteCount, options)
      log.debug('Paste keys sent')
      if (!watch) letUserType()
      const outcome = await this.#outcomeOf(watch, offer !== null)
      mayStillPaste = outcome === 'hangs' || outcome === 'waits'
      // What was offered has marks that are good only for a moment.
      if (mayStillPaste && offer && (await isOurs(clipboard, text))) await clipboard.writeText(text)
      if (outcome !== 'pasted') throw NOT_PASTED[outcome]()
      await this.#restoreIfOurs(clipboard, plan, text)
    } catch (thrown) {
      // An application that wakes up pastes what it finds then, which must not be the user's old clipboard.
      if (!mayStillPaste) {
        await this.#restoreIfOurs(clipboard, plan, text).catch((failure) =>
          log.warn(`Failed to restore clipboard after insert error: ${causeOf(failure)}`),
        )
      }
      throw thrown
    } finally {
      watch?.close()
    }
    return 'clipboard'
  }

  async #outcomeOf(watch: PasteWatch | null, isOffer: boolean): Promise<'pasted' | keyof typeof NOT_PASTED> {
    const catchingUp = this.#hasCaughtUp()
    if (!isOffer) {
      if (!(await catchingUp)) return 'hangs'
      return watch && !(await watch.isTaken(PASTE_PATIENCE_MS)) ? 'refuses' : 'pasted'
    }
    const isTaken = await watch?.isTaken(PASTE_PATIENCE_MS)
    if (isTaken) await this.#ports.wait(BEFORE_RESTORE_MS)
    else if (!(await catchingUp)) return 'hangs'
    else if (isTaken === null) await this.#ports.wait(UNSEEN_FETCH_MS)
    // Windows answers for a program before that has got to its keys.
    return isTaken === false ? 'waits' : 'pasted'
  }

  /** An application that is busy pastes late, and would find what is restored. False when it hangs. */
  async #hasCaughtUp(): Promise<boolean> {
    const { caughtUp, wait } = this.#ports
    let hasCaughtUp: boolean | undefined
    const catchingUp = caughtUp().then(
      (answer) => {
        hasCaughtUp = answer !== false
      },
      () => {
        hasCaughtUp = true
      },
    )
    await wait(BEFORE_RESTORE_MS)
    if (hasCaughtUp === undefined) {
      await catchingUp
      await wait(BEFORE_RESTORE_MS)
    }
    return hasCaughtUp === true
  }

  /** What the user copied in the meantime stays. */
  async #restoreIfOurs(clipboard: ClipboardPort, plan: ClipboardRestorePlan, text: string): Promise<void> {
    if (!(await isOurs(clipboard, text))) {
      log.debug('Clipboard changed during insert; skipping restore')
      return
    }
    if (await applyClipboardRestore(clipboard, plan)) this.emit('clipboard-restored', {})
    else log.warn('Clipboard snapshot is not restorable; left as is')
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
    const mayApply = () => this.#hasFocus(target) && !this.#ports.isOutOfReach() && (options.canApply?.() ?? true)
    const { commitComposition = false } = options
    // Ctrl would make each deletion take a whole word.
    if (!(await this.#ports.modifiersReleased(PASTE_RELEASE_WAIT_MS))) return skipped
    const unlessTypedSince = options.unlessTyping ? performance.now() : undefined
    if (!mayApply()) return skipped
    if (method === 'keyboard' && keyboard.replaceBeforeCaret) {
      const startedAt = performance.now()
      options.beforeApply?.()
      if (await keyboard.replaceBeforeCaret(deleteCount, text, { commitComposition })) {
        this.emit('insert-started', { text, method })
        return this.#complete(text, 'keyboard', startedAt, (milliseconds) => {
          log.info(`Text replaced atomically (-${deleteCount} / +${text.length} chars, ${milliseconds}ms, keyboard)`)
        })
      }
    }
    if (options.requireAtomic) return skipped

    const makeRoom: MakeRoom = async () => {
      if (!mayApply()) throw new UserIsTyping()
      options.beforeApply?.()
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

  #hasFocus(target: number | null): boolean {
    const focused = this.#ports.focusedWindow()
    return target === null || focused === null || focused === target
  }

  #assertFocus(target: number | null): void {
    if (!this.#hasFocus(target)) {
      throw new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: another window has taken the focus')
    }
  }
}

const notTaken = () =>
  new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: the application did not take the text')

const NOT_PASTED = {
  refuses: notTaken,
  waits: notTaken,
  hangs: () =>
    new VyraError(ErrorCode.TextInsertTargetAppNotResponding, 'Text insert failed: the application hangs').because(
      'error.insertionHangs',
    ),
}

/** Prepares a replacement at the last moment; answers what is left to delete. */
type MakeRoom = () => Promise<{ deleteCount: number } & PressOptions>

interface Place {
  /** The window; by default the one that has the focus when the keys are free. */
  meantFor?: number | null
  makeRoom?: MakeRoom
  /** How long the user may go on holding a modifier, with which nothing can be pasted. */
  longestHoldMs?: number
}

async function isOurs(clipboard: ClipboardPort, text: string): Promise<boolean> {
  // Some systems give line breaks back in their own form.
  return withLineFeeds(await clipboard.readText()) === withLineFeeds(text)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

let service: TextInsertService | undefined

export function getTextInsertService(): TextInsertService {
  service ??= new TextInsertService()
  return service
}
