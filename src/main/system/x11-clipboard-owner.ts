import { BrowserWindow } from 'electron'
import type { PasteSource } from './synthetic-keys.ts'
import { askX11Display } from './x11-display.ts'

const PATIENCE_MS = 1000

/**
 * On an X display the program that something was copied in hands it over itself. The shell waits for one that hangs,
 * for each format anew, and does nothing else for half a minute.
 */
export async function clipboardOwnerAnswers(source: PasteSource): Promise<boolean> {
  const display = askX11Display()
  const selection = source === 'selection' ? 'PRIMARY' : 'CLIPBOARD'
  const owner = display?.ownerOf(selection)
  if (!display || !owner) return true
  const own = BrowserWindow.getAllWindows()[0]?.getNativeWindowHandle().readUInt32LE() ?? 0
  if (display.programOf(owner) === display.programOf(own)) return true
  return display.ownerAnswers(selection, PATIENCE_MS)
}
