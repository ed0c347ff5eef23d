import { useEffect, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { getTheme, isWindowThemeMode, type WindowTheme, type WindowThemeMode } from '../ui/theme.ts'

const DARK_PREFERENCE = '(prefers-color-scheme: dark)'

/** Follows the stored theme and, in "auto", the operating system. */
export function useWindowTheme(): WindowTheme {
  const [mode, setMode] = useState<WindowThemeMode>('auto')
  const [prefersDark, setPrefersDark] = useState(() => matchMedia(DARK_PREFERENCE).matches)

  useEffect(() => {
    const adopt = (value: unknown) => {
      if (isWindowThemeMode(value)) setMode(value)
    }
    whenAnswered(desktopApi.config.getTheme(), adopt)
    const unsubscribe = desktopApi.config.onChanged(({ key, value }) => {
      if (key === 'theme') adopt(value)
    })
    const media = matchMedia(DARK_PREFERENCE)
    const onPreference = () => setPrefersDark(media.matches)
    media.addEventListener('change', onPreference)
    return () => {
      unsubscribe()
      media.removeEventListener('change', onPreference)
    }
  }, [])

  return getTheme(mode, prefersDark)
}
