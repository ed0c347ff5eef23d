import { useEffect, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { getTheme, isWindowThemeMode, type WindowTheme, type WindowThemeMode } from '../ui/theme.ts'

const DARK_PREFERENCE = '(prefers-color-scheme: dark)'

/** Follows the stored theme and, in "auto", the operating system. */
export function useWindowTheme(): WindowTheme {
  const [mode, setMode] = useState<WindowThemeMode>('auto')
  const [prefersDark, setPrefersDark] = useState(() => matchMedia(DARK_PREFERENCE).matches)

  useEffect(() => {
    let live = true
    const adopt = (value: unknown) => {
      if (live && isWindowThemeMode(value)) setMode(value)
    }
    desktopApi.config.getTheme().then(
      (answer) => answer.success && adopt(answer.data),
      () => undefined,
    )
    const unsubscribe = desktopApi.config.onChanged(({ key, value }) => {
      if (key === 'theme') adopt(value)
    })
    const media = matchMedia(DARK_PREFERENCE)
    const onPreference = () => setPrefersDark(media.matches)
    media.addEventListener('change', onPreference)
    return () => {
      live = false
      unsubscribe()
      media.removeEventListener('change', onPreference)
    }
  }, [])

  return getTheme(mode, prefersDark)
}
