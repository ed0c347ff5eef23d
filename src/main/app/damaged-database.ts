import { dialog } from 'electron'
import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'

/** Nothing waits for the answer: the program works on with a fresh database. */
export function tellOfDamagedDatabase(file: string): void {
  const { t } = getI18n(configGet('language'))
  void dialog.showMessageBox({
    type: 'warning',
    title: 'Vyra Zared',
    message: t('database.damaged'),
    detail: t('database.damagedDetail', { file }),
    buttons: ['OK'],
  })
}
