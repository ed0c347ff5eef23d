import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  DEFAULT_LOCALE,
  isValidLocale,
  type LocaleCatalog,
  type LocaleCode,
  resolveTranslationWithFallback,
} from '../../shared/texts/lookup.ts'
import type { Translate } from '../../shared/texts/text-key.ts'

interface Translator {
  t: Translate
  /** The locale in use, which is the default one when the wanted one is unknown. */
  locale: LocaleCode
}

/** Beside the built scripts; else the sources, seen from the build output or from this file. */
const CATALOG_FOLDERS = ['locales', '../../src/locales', '../../locales']

const localeCache = new Map<LocaleCode, LocaleCatalog>()

function resolveLocaleFilePath(locale: string): string | undefined {
  return CATALOG_FOLDERS.map((folder) => join(import.meta.dirname, folder, `${locale}.json`)).find((path) =>
    existsSync(path),
  )
}

/** Empty when the file is missing; it is looked for again next time. */
function loadLocaleSync(wanted: string): LocaleCatalog {
  const locale = isValidLocale(wanted) ? wanted : DEFAULT_LOCALE
  const cached = localeCache.get(locale)
  if (cached) return cached
  const path = resolveLocaleFilePath(locale)
  if (!path) return {}
  const catalog: LocaleCatalog = JSON.parse(readFileSync(path, 'utf8'))
  localeCache.set(locale, catalog)
  return catalog
}

export function getI18n(wanted: string = DEFAULT_LOCALE): Translator {
  const locale = isValidLocale(wanted) ? wanted : DEFAULT_LOCALE
  const primary = loadLocaleSync(locale)
  return {
    locale,
    t(key, params) {
      if (Object.hasOwn(primary, key)) {
        return resolveTranslationWithFallback(key, primary, undefined, undefined, params, locale)
      }
      return resolveTranslationWithFallback(key, primary, loadLocaleSync('en'), loadLocaleSync('ko'), params, locale)
    },
  }
}
