import { useEffect, useRef, useState } from 'react'

const SHOWN_MS = 2000

export function writeToClipboard(text: string): Promise<boolean> {
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  )
}

/** Copies text and says so for a while, but only once the clipboard really has it. */
export function useCopied(copyText = writeToClipboard, shownMs = SHOWN_MS) {
  const [copied, setCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const copy = async (text: string) => {
    if (!(await copyText(text))) return
    setCopied(true)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopied(false), shownMs)
  }
  return { copied, copy: (text: string) => void copy(text) }
}
