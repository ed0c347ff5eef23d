import { type RefObject, useEffect, useRef } from 'react'

/** Gives the focus back to the control that opened something, unless it has gone elsewhere meanwhile. */
export function useFocusReturn<Control extends HTMLElement = HTMLButtonElement>(
  isOpen: boolean,
): RefObject<Control | null> {
  const opener = useRef<Control>(null)
  const wasOpen = useRef(false)
  useEffect(() => {
    if (wasOpen.current && !isOpen && document.activeElement === document.body) opener.current?.focus()
    wasOpen.current = isOpen
  }, [isOpen])
  return opener
}

/** For a dialog that exists only while it is open: the focus goes back to where it was, unless a link led elsewhere. */
export function useFocusBefore(): void {
  useEffect(() => {
    const before = document.activeElement
    return () => {
      if (before instanceof HTMLElement && document.activeElement === document.body) before.focus()
    }
  }, [])
}
