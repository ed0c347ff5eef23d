import { getMainWindow } from '../ipc/main-window-reference.ts'
import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'
import { askInMessageBox } from '../windows/message-box.ts'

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
  const tell = () => void askInMessageBox(options)
  // The window would come up over it.
  if (window?.webContents.isLoading()) window.once('ready-to-show', tell)
  else tell()
}
