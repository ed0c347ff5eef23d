import { configGet } from '../settings/config-service.ts'
import { getI18n } from '../texts/translator.ts'
import { tellAtStart } from './start-notice.ts'

/** The program goes on with a fresh one, whose earlier content has been kept under another name. */
const tellOf = (kind: 'database' | 'document') => (file: string) => {
  const { t } = getI18n(configGet('language'))
  tellAtStart(t(`${kind}.damaged`), t(`${kind}.damagedDetail`, { file }))
}

export const tellOfDamagedDatabase = tellOf('database')
/** The settings, or a list of the user's own. */
export const tellOfDamagedDocument = tellOf('document')
