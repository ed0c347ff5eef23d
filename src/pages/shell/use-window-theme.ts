import { useEffect, useState } from 'react'
import { isThemeKey } from '../../shared/theme/palettes.ts'
import { resolvePopupThemeKey } from '../../shared/theme/popup-theme.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { getTheme, type WindowTheme } from '../ui/theme.ts'

const DARK_PREFERENCE = '(prefers-color-scheme: dark)'

/** Follows the stored theme and, in "auto", the operating system. */
export function useWindowTheme(): WindowTheme {
  const [mode, setMode] = useState('auto')
  const [prefersDark, setPrefersDark] = useState(() => matchMedia(DARK_PREFERENCE).matches)

  useEffect(() => {
    const adopt = (value: unknown) => {
      if (value === 'auto' || value === 'system' || isThemeKey(value)) setMode(value)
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

  return getTheme(resolvePopupThemeKey(mode, prefersDark))
}
