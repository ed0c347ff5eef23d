import { getMainWindow } from '../ipc/main-window-reference.ts'
import { askInMessageBox } from '../windows/message-box.ts'

/** Tells of something that the start has found. Nothing waits for the answer: the program works on. */
export function tellAtStart(message: string, detail: string): void {
  const window = getMainWindow()
  const tell = () => void askInMessageBox({ type: 'warning', title: 'Vyra Zared', message, detail, buttons: ['OK'] })
  // The window would come up over it.
  if (window?.webContents.isLoading()) window.once('ready-to-show', tell)
  else tell()
}
