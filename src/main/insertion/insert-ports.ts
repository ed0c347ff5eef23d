import { setTimeout as pause } from 'node:timers/promises'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import { isTerminalHost } from '../../shared/typing/applications.ts'
import { focusedWindowCaughtUp, getFocusedWindow, watchPaste } from '../system/focused-window.ts'
import { closeForegroundMenu, getForegroundWindowInfo, isForegroundOutOfReach } from '../system/foreground-window.ts'
import { waitForModifiersReleased } from '../system/key-state.ts'
import { type KeyboardPort, NutKeyboardPort, type PasteSource } from '../system/synthetic-keys.ts'
import { openTypingGap, type TypingGap } from '../system/typing-gap.ts'
import { offerOnWindows } from '../system/win32-paste-offer.ts'
import { isX11TerminalFocused } from '../system/x11-focus.ts'
import type { PasteWatch } from '../system/x11-paste-watch.ts'
import { type ClipboardPort, shellClipboardPort } from './clipboard-snapshot.ts'
import { type FieldEditor, getFieldEditor } from './field-editor.ts'
import { type FocusedPlace, focusedPlace } from './focused-place.ts'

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
    caughtUp: () => focusedWindowCaughtUp(),
    isOutOfReach: isForegroundOutOfReach,
    closeMenu: closeForegroundMenu,
    offerText: offerOnWindows,
    watchPaste,
    typingGap: openTypingGap,
    modifiersReleased: waitForModifiersReleased,
  }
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
