import { createContext, type ReactNode, useCallback, useContext, useMemo, useRef, useState } from 'react'
import en from '../../locales/en.json'
import ko from '../../locales/ko.json'
import {
  DEFAULT_LOCALE,
  isValidLocale,
  type LocaleCatalog,
  type LocaleCode,
  resolveTranslationWithFallback,
} from '../../shared/texts/lookup.ts'
import type { Translate } from '../../shared/texts/text-key.ts'
import { formatWith } from './formatters.ts'
import { relativeDateText } from './relative-date.ts'
import { withOwnShortcuts } from './shortcut-names.ts'

export interface I18n {
  t: Translate
  locale: LocaleCode
  /** The user's choice, which is stored. */
  setLocale: (locale: LocaleCode) => void
  /** For a choice that is stored already. */
  showLocale: (locale: LocaleCode) => void
  formatDate: (timestamp: number, options?: Intl.DateTimeFormatOptions) => string
  formatRelativeDate: (timestamp: number) => string
}

const I18nContext = createContext<I18n | null>(null)

/** Korean and English come with the page; the others are fetched when they are chosen. */
const BUILT_IN: Partial<Record<LocaleCode, LocaleCatalog>> = { ko, en }
const FETCHED = import.meta.glob<LocaleCatalog>(
  ['../../locales/*.json', '!../../locales/ko.json', '!../../locales/en.json'],
  { import: 'default' },
)

async function loadCatalog(locale: LocaleCode): Promise<LocaleCatalog> {
  return BUILT_IN[locale] ?? (await FETCHED[`../../locales/${locale}.json`]?.()) ?? en
}

export interface Language {
  locale: LocaleCode
  catalog: LocaleCatalog
}

/** That of a stored setting. */
export async function loadLanguage(stored: unknown): Promise<Language> {
  const locale = isValidLocale(stored) ? stored : DEFAULT_LOCALE
  return { locale, catalog: await loadCatalog(locale).catch(() => en) }
}

interface Props {
  first: Language
  save: (locale: LocaleCode) => void
  children: ReactNode
}

export function I18nProvider({ first, save, children }: Props) {
  const [language, setLanguage] = useState(first)
  const wanted = useRef(first.locale)

  const show = useCallback(async (locale: LocaleCode) => {
    wanted.current = locale
    const next = await loadLanguage(locale)
    if (wanted.current === locale) setLanguage((shown) => (shown.locale === locale ? shown : next))
  }, [])

  const i18n = useMemo<I18n>(() => {
    const { locale, catalog } = language
    const t: I18n['t'] = (key, params) =>
      withOwnShortcuts(resolveTranslationWithFallback(key, catalog, en, ko, params, locale))
    return {
      t,
      locale,
      setLocale: (next) => {
        save(next)
        void show(next)
      },
      showLocale: (next) => void show(next),
      formatDate: (timestamp, options) => formatWith(timestamp, locale, options),
      formatRelativeDate: (timestamp) => relativeDateText(timestamp, Date.now(), locale),
    }
  }, [language, show, save])

  return <I18nContext.Provider value={i18n}>{children}</I18nContext.Provider>
}

export function useI18n(): I18n {
  const i18n = useContext(I18nContext)
  if (!i18n) throw new Error('useI18n must be used inside I18nProvider')
  return i18n
}
