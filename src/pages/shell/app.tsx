import { MantineProvider } from '@mantine/core'
import { useEffect } from 'react'
import { useSystemAudioCapture } from '../captions/use-system-audio-capture.ts'
import { desktopApi } from '../desktop-api.ts'
import { followKeyboardLayout } from '../keys/keyboard-layout.ts'
import { AppNavigationProvider } from '../navigation/navigation.tsx'
import { SettingsText } from '../navigation/place-text.tsx'
import { I18nProvider, type I18nStorage, isValidLocale, useI18n } from '../texts/i18n.tsx'
import { keepFocus } from '../ui/kept-focus.ts'
import { NotifyProvider } from '../ui/notices.tsx'
import { Shell } from './shell.tsx'
import { useWindowTheme } from './use-window-theme.ts'

const shellI18nStorage: I18nStorage = {
  async load() {
    const answer = await desktopApi.config.get({ key: 'language' })
    return answer.success && typeof answer.data === 'string' && answer.data ? answer.data : null
  },
  save(locale) {
    desktopApi.config.set({ key: 'language', value: locale }).catch(() => undefined)
  },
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
  useEffect(() => {
    document.documentElement.lang = locale
  }, [locale])
  return null
}

export function App() {
  const { scheme, theme, variables } = useWindowTheme()
  useSystemAudioCapture()
  useEffect(() => keepFocus(document), [])
  useEffect(followKeyboardLayout, [])
  return (
    <MantineProvider theme={theme} forceColorScheme={scheme} cssVariablesResolver={variables}>
      <I18nProvider storage={shellI18nStorage}>
        <SyncedLocale />
        <AppNavigationProvider>
          <NotifyProvider Text={SettingsText}>
            <Shell />
          </NotifyProvider>
        </AppNavigationProvider>
      </I18nProvider>
    </MantineProvider>
  )
}
