import { useEffect, useState } from 'react'
import { isThemeKey } from '../../shared/theme/palettes.ts'
import { resolvePopupThemeKey } from '../../shared/theme/popup-theme.ts'
import { desktopApi } from '../desktop-api.ts'
import { getTheme, type WindowTheme } from '../ui/theme.ts'

const DARK_PREFERENCE = '(prefers-color-scheme: dark)'

const isMode = (value: unknown) => value === 'auto' || value === 'system' || isThemeKey(value)

/** Follows the stored theme and, in "auto", the operating system. */
export function useWindowTheme(stored: unknown, linuxFont: string | null): WindowTheme {
  const [mode, setMode] = useState(isMode(stored) ? stored : 'auto')
  const [prefersDark, setPrefersDark] = useState(() => matchMedia(DARK_PREFERENCE).matches)

  useEffect(() => {
    const unsubscribe = desktopApi.config.onChanged(({ key, value }) => {
      if (key === 'theme' && isMode(value)) setMode(value)
    })
    const media = matchMedia(DARK_PREFERENCE)
    const onPreference = () => setPrefersDark(media.matches)
    media.addEventListener('change', onPreference)
    return () => {
      unsubscribe()
      media.removeEventListener('change', onPreference)
    }
  }, [])

  return getTheme(resolvePopupThemeKey(mode, prefersDark), linuxFont)
}
