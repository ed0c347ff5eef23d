import { dialog } from 'electron'
import { getMainWindow } from '../ipc/main-window-reference.ts'
import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'

/** Nothing waits for the answer: the program works on with a fresh database. */
export function tellOfDamagedDatabase(file: string): void {
  const { t } = getI18n(configGet('language'))
  const options = {
    type: 'warning' as const,
    title: 'Vyra Zared',
    message: t('database.damaged'),
    detail: t('database.damagedDetail', { file }),
    buttons: ['OK'],
  }
  const window = getMainWindow()
  if (!window) void dialog.showMessageBox(options)
  else if (!window.webContents.isLoading()) void dialog.showMessageBox(window, options)
  // Else the window would come up over it.
  else window.once('ready-to-show', () => void dialog.showMessageBox(window, options))
}
