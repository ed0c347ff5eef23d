import { type BrowserWindow, dialog, type OpenDialogOptions, type SaveDialogOptions } from 'electron'
import { getMainWindow } from '../ipc/main-window-reference.ts'

let isAsking = false

export const isFileDialogOpen = () => isAsking

/** Over the main window where there is one. Answers nothing when the user chose no file. */
export function askForFileToOpen(options: OpenDialogOptions): Promise<string | undefined> {
  return askOnce(async (window) => {
    const answer = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options))
    return answer.canceled ? undefined : answer.filePaths[0]
  })
}

/** Over the main window where there is one. Answers nothing when the user chose no place. */
export function askWhereToSave(options: SaveDialogOptions): Promise<string | undefined> {
  return askOnce(async (window) => {
    const answer = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options))
    return answer.canceled ? undefined : answer.filePath
  })
}

/** Whoever clicks twice gets one dialog; the second click counts as one that chose nothing. */
async function askOnce(ask: (window: BrowserWindow | null) => Promise<string | undefined>) {
  if (isAsking) return undefined
  isAsking = true
  try {
    return await ask(getMainWindow())
  } finally {
    isAsking = false
  }
}
