import { dialog, type MessageBoxOptions } from 'electron'
import { getMainWindow } from '../ipc/main-window-reference.ts'

/** Answers the index of the button; over the main window where there is one. */
export async function askInMessageBox(options: MessageBoxOptions): Promise<number> {
  const window = getMainWindow()
  if (!window || window.isDestroyed()) return (await dialog.showMessageBox(options)).response
  // macOS hangs the question on its window, where nobody sees it while that is hidden.
  if (process.platform === 'darwin' && !window.isVisible()) window.show()
  return (await dialog.showMessageBox(window, options)).response
}
