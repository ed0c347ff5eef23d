import { dialog, type OpenDialogOptions, type SaveDialogOptions } from 'electron'
import { getMainWindow } from '../ipc/main-window-reference.ts'

/** Over the main window where there is one. Answers nothing when the user chose no file. */
export async function askForFileToOpen(options: OpenDialogOptions): Promise<string | undefined> {
  const window = getMainWindow()
  const answer = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options))
  return answer.canceled ? undefined : answer.filePaths[0]
}

/** Over the main window where there is one. Answers nothing when the user chose no place. */
export async function askWhereToSave(options: SaveDialogOptions): Promise<string | undefined> {
  const window = getMainWindow()
  const answer = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options))
  return answer.canceled ? undefined : answer.filePath
}
