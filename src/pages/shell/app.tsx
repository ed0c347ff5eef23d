import { useEffect, useLayoutEffect } from 'react'
import { isValidLocale } from '../../shared/texts/lookup.ts'
import { useSystemAudioCapture } from '../captions/use-system-audio-capture.ts'
import { desktopApi } from '../desktop-api.ts'
import { followKeyboardLayout } from '../keys/keyboard-layout.ts'
import { AppNavigationProvider } from '../navigation/navigation.tsx'
import { I18nProvider, type Language, useI18n } from '../texts/i18n.tsx'
import { LibraryProvider } from '../ui/library-provider.tsx'
import { NotifyProvider } from '../ui/notices.tsx'
import { Shell } from './shell.tsx'
import { useWindowTheme } from './use-window-theme.ts'

function saveLocale(locale: string) {
  desktopApi.config.set({ key: 'language', value: locale }).catch(() => undefined)
}

/** Takes up a language that something other than this window chose, such as a sync. */
function SyncedLocale() {
  const { locale, showLocale } = useI18n()
  useEffect(
    () =>
      desktopApi.config.onChanged(({ key, value }) => {
        if (key === 'language' && isValidLocale(value)) showLocale(value)
      }),
    [showLocale],
  )
  // The fonts depend on it.
  useLayoutEffect(() => {
    document.documentElement.lang = locale
  }, [locale])
  return null
}

/** Begins with the stored theme and language, and follows their changes. */
export function App(first: { theme: unknown; language: Language }) {
  const themeKey = useWindowTheme(first.theme)
  useSystemAudioCapture()
  useEffect(followKeyboardLayout, [])
  return (
    <LibraryProvider themeKey={themeKey}>
      <I18nProvider first={first.language} save={saveLocale}>
        <SyncedLocale />
        <AppNavigationProvider>
          <NotifyProvider>
            <Shell />
          </NotifyProvider>
        </AppNavigationProvider>
      </I18nProvider>
    </LibraryProvider>
  )
}
