import { useRef, useState } from 'react'

/** Runs one piece of work at a time; what is asked for meanwhile is left out. */
export function useExclusive(): { isBusy: boolean; exclusively: (work: () => Promise<void>) => Promise<void> } {
  const isRunning = useRef(false)
  const [isBusy, setIsBusy] = useState(false)

  const exclusively = async (work: () => Promise<void>) => {
    if (isRunning.current) return
    isRunning.current = true
    setIsBusy(true)
    try {
      await work()
    } finally {
      isRunning.current = false
      setIsBusy(false)
    }
  }
  return { isBusy, exclusively }
}
