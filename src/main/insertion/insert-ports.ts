import { setTimeout as pause } from 'node:timers/promises'
import { BrowserWindow } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { isTerminalHost } from '../../shared/typing/applications.ts'
import { focusedWindowCaughtUp, getFocusedWindow, watchPaste } from '../system/focused-window.ts'
import { closeForegroundMenu, getForegroundWindowInfo, isForegroundOutOfReach } from '../system/foreground-window.ts'
import { waitForModifiersReleased } from '../system/key-state.ts'
import { type KeyboardPort, NutKeyboardPort, type PasteSource } from '../system/synthetic-keys.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { openTypingGap, type TypingGap } from '../system/typing-gap.ts'
import { offerOnWindows } from '../system/win32/paste-offer.ts'
import { followTakeover } from '../system/x11/clipboard-owner.ts'
import { isX11TerminalFocused } from '../system/x11/focus.ts'
import type { PasteWatch } from '../system/x11/paste-watch.ts'
import { type ClipboardPort, shellClipboardPort } from './clipboard-snapshot.ts'
import { type FieldEditor, getFieldEditor } from './field-editor.ts'
import { type FocusedPlace, focusedPlace } from './focused-place.ts'

/** After this time a page of our own counts as hung. */
const PAGE_PATIENCE_MS = 5000

/** What an insertion needs of the system and of the application that has the focus. */
export interface TextInsertPorts {
  clipboard(source: PasteSource): ClipboardPort
  keyboard: KeyboardPort
  wait(milliseconds: number): Promise<void>
  focusedWindow(): number | null
  focusedPlace(): Promise<FocusedPlace>
  isTerminal(): boolean
  /** Null where other programs' text can't be reached. */
  fieldEditor(): FieldEditor | null
  /** False when the focused application doesn't get to the keys sent so far; null when it can't be asked. */
  caughtUp(): Promise<boolean | null>
  /** Whether the system keeps keys from the focused application. */
  isOutOfReach(): boolean
  /** Whether there was one that would have taken the text. */
  closeMenu(): boolean
  /** Copies it where its fetching can only be seen so. */
  offerText(text: string): Promise<PasteWatch | null>
  watchPaste(window: number | null, source: PasteSource): PasteWatch | null
  /** Asked before a copy, answers what waits after it for a clipboard manager that takes each copy over. */
  followTakeover(source: PasteSource): () => Promise<void>
  typingGap(): TypingGap
  /** False when the user doesn't let them go. */
  modifiersReleased(limitMs: number): Promise<boolean>
}

export function realInsertPorts(): TextInsertPorts {
  return {
    clipboard: shellClipboardPort,
    keyboard: new NutKeyboardPort(),
    wait: (milliseconds) => pause(milliseconds),
    focusedWindow: getFocusedWindow,
    focusedPlace,
    isTerminal: () => isTerminalHost(getForegroundWindowInfo()?.appName ?? null) || isX11TerminalFocused(),
    fieldEditor: getFieldEditor,
    caughtUp: focusedPageCaughtUp,
    isOutOfReach: isForegroundOutOfReach,
    closeMenu: closeForegroundMenu,
    offerText: offerOnWindows,
    watchPaste,
    followTakeover,
    typingGap: openTypingGap,
    modifiersReleased: waitForModifiersReleased,
  }
}

/** A page of our own may be busy while its window answers, and would find the clipboard as it was before. */
function focusedPageCaughtUp(): Promise<boolean | null> {
  const page = BrowserWindow.getFocusedWindow()?.webContents
  const windowCaughtUp = focusedWindowCaughtUp()
  if (!page) return windowCaughtUp
  const pageCaughtUp = windowCaughtUp.then(() =>
    page.executeJavaScript('new Promise((done) => setTimeout(done, 0, true))'),
  )
  return withTimeLimit<boolean | null, boolean | null>(pageCaughtUp, PAGE_PATIENCE_MS, () => false)
}

export function hasFocus({ focusedWindow }: TextInsertPorts, target: number | null): boolean {
  const focused = focusedWindow()
  return target === null || focused === null || focused === target
}

export function requireFocus(ports: TextInsertPorts, target: number | null): void {
  if (!hasFocus(ports, target)) {
    throw new VyraError(ErrorCode.TextInsertFailed, 'Text insert failed: another window has taken the focus')
  }
}
