import { createRequire } from 'node:module'
import { app } from 'electron'
import { causeOf } from '../../shared/errors.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { configGet } from '../settings/config-service.ts'
import { loadForeignFunctions } from '../system/foreign-functions.ts'
import { getLogger } from '../system/logger.ts'
import { loadLibrary } from '../system/synthetic-keys.ts'
import { getI18n } from '../texts/translator.ts'
import { tellAtStart } from './start-notice.ts'

const load = (name: string) => createRequire(import.meta.url)(name)

/** What stops working without its native part. The database's own is missed earlier, and ends the start. */
const NATIVE_PARTS: [feature: TextKey, load: () => unknown][] = [
  ['settings.textInsert', process.platform === 'darwin' ? loadLibrary : loadForeignFunctions],
  ['settings.shortcuts', () => load('uiohook-napi')],
  ['settings.microphone', () => load('@picovoice/pvrecorder-node')],
]

/** Virus scanners take such files away, and each feature would fail only when it is needed. */
export function tellOfMissingParts(): void {
  // A development run gets them with its dependencies.
  if (!app.isPackaged) return
  const { t } = getI18n(configGet('language'))
  const missing = NATIVE_PARTS.filter(([feature, load]) => {
    try {
      load()
      return false
    } catch (thrown) {
      getLogger('bootstrap').error(`Missing native part (${feature}): ${causeOf(thrown)}`)
      return true
    }
  })
  if (missing.length === 0) return
  const features = missing.map(([feature]) => t(feature)).join('\n')
  tellAtStart(t('shell.partMissing'), t('shell.partMissingDetail', { features }))
}
