import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'
import { tellAtStart } from './start-notice.ts'

/** The program goes on with a fresh database. */
export function tellOfDamagedDatabase(file: string): void {
  const { t } = getI18n(configGet('language'))
  tellAtStart(t('database.damaged'), t('database.damagedDetail', { file }))
}
