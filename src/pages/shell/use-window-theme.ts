import { useEffect, useState } from 'react'
import { isThemeKey, type ThemeKey } from '../../shared/theme/palettes.ts'
import { resolvePopupThemeKey } from '../../shared/theme/popup-theme.ts'
import { desktopApi } from '../desktop-api.ts'

const DARK_PREFERENCE = '(prefers-color-scheme: dark)'

const isMode = (value: unknown) => value === 'auto' || value === 'system' || isThemeKey(value)

/** Follows the stored theme and, in "auto", the operating system. */
export function useWindowTheme(stored: unknown): ThemeKey {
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

  return resolvePopupThemeKey(mode, prefersDark)
}
