import { useEffect, useState } from 'react'
import { desktopApi, whenAnswered } from '../desktop-api.ts'

/** False while the user has switched the shortcuts off, or the system doesn't let the program hear them. */
export function useShortcutsOn(): boolean {
  const [areOn, setAreOn] = useState(true)
  useEffect(() => whenAnswered(desktopApi.keybinding.isEnabled(), setAreOn), [])
  return areOn
}
