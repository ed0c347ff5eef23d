import { join } from 'node:path'
import { app } from 'electron'
import { DEFAULT_LOCALE, isValidLocale, type LocaleCode } from '../../shared/texts/lookup.ts'
import { writeFileAtomically } from '../system/atomic-file.ts'
import { readStoredDocument } from '../system/stored-document.ts'
import { systemLanguages } from '../system/system-languages.ts'
import { type ConfigDocument, defaultDocument } from './config-store.ts'
import { createCredentialSeal } from './credentials.ts'

/** The settings file, completed with the defaults of the keys that it lacks. */
export function openConfigDocument(): { document: ConfigDocument; save: (document: ConfigDocument) => void } {
  const path = join(app.getPath('userData'), 'vyra-voice-config.json')
  const credentials = createCredentialSeal()
  const stored = readStoredDocument(path)
  let onDisk = stored?.text

  return {
    document: {
      ...defaultDocument(),
      ...(stored ? credentials.open(stored.document) : { language: firstLanguage() }),
    },
    save(document) {
      const text = JSON.stringify(credentials.seal(document), null, 2)
      if (text === onDisk) return
      writeFileAtomically(path, text)
      onDisk = text
    },
  }
}

/** At the first start: of the languages that the system is set to, the first that the program speaks. */
function firstLanguage(): LocaleCode {
  const locales = systemLanguages().map((tag) => new Intl.Locale(tag).maximize())
  const codes = locales.map(({ language, script }) => (script === 'Hant' ? 'zh-TW' : language))
  return codes.find(isValidLocale) ?? DEFAULT_LOCALE
}
