import { setTimeout as pause } from 'node:timers/promises'
import { BrowserWindow } from 'electron'
import { steadyNow } from '../steady-clock.ts'
import type { PasteSource } from '../synthetic-keys.ts'
import { askX11Display } from './display.ts'

const PATIENCE_MS = 1000
const TAKEOVER_PATIENCE_MS = 400
const LOOK_EVERY_MS = 5

const selectionOf = (source: PasteSource) => (source === 'selection' ? 'PRIMARY' : 'CLIPBOARD')

/**
 * On an X display the program that something was copied in hands it over itself. The shell waits for one that hangs,
 * for each format anew, and does nothing else for half a minute.
 */
export async function clipboardOwnerAnswers(source: PasteSource): Promise<boolean> {
  const display = askX11Display()
  const selection = selectionOf(source)
  const owner = display?.ownerOf(selection)
  if (!display || !owner || isOwnWindow(display.programOf, owner)) return true
  return display.ownerAnswers(selection, PATIENCE_MS)
}

/**
 * Some clipboard managers take each copy over a moment after it, and Chromium drops a paste that this falls into. Asked
 * before a copy, answers what waits after it for them. They are known by holding the last copy without having a window.
 */
export function followTakeover(source: PasteSource): () => Promise<void> {
  const display = askX11Display()
  const selection = selectionOf(source)
  const owner = display?.ownerOf(selection)
  const windows = owner ? display?.nearestProperty(owner, '_NET_CLIENT_LIST')?.value : undefined
  if (!display || !owner || !windows || isOwnWindow(display.programOf, owner)) return async () => {}
  const manager = display.programOf(owner)
  for (let at = 0; at < windows.length; at += 4) {
    if (display.programOf(windows.readUInt32LE(at)) === manager) return async () => {}
  }
  return async () => {
    const deadline = steadyNow() + TAKEOVER_PATIENCE_MS
    const isTakenOver = () => display.programOf(askX11Display()?.ownerOf(selection) ?? 0) === manager
    // A command such as xclip has no window either, but ends as soon as something else is copied.
    while (display.isThere(owner) && !isTakenOver() && steadyNow() < deadline) await pause(LOOK_EVERY_MS)
  }
}

function isOwnWindow(programOf: (window: number) => number, window: number): boolean {
  const own = BrowserWindow.getAllWindows()[0]?.getNativeWindowHandle().readUInt32LE() ?? 0
  return programOf(window) === programOf(own)
}
