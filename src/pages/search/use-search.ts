import { useEffect, useRef, useState } from 'react'
import type { UnifiedSearchReply } from '../../shared/records/types.ts'
import { desktopApi } from '../desktop-api.ts'

const SEARCH_DEBOUNCE_MS = 180

export type SearchState = { name: 'idle' | 'loading' | 'error' } | { name: 'ready'; reply: UnifiedSearchReply }

/** Searches after a short pause in typing; what was found stays on screen until then. */
export function useSearch(query: string): { state: SearchState; retry: () => void } {
  const [state, setState] = useState<SearchState>({ name: 'idle' })
  const [attempt, setAttempt] = useState(0)
  const latest = useRef(0)
  const text = query.trim()

  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry is a new search for the same text
  useEffect(() => {
    latest.current += 1
    const number = latest.current
    if (!text) {
      setState({ name: 'idle' })
      return
    }
    const finish = (next: SearchState) => {
      if (latest.current === number) setState(next)
    }
    const timer = setTimeout(() => {
      setState({ name: 'loading' })
      desktopApi.unifiedSearch.query({ query: text }).then(
        (answer) => finish(answer.success ? { name: 'ready', reply: answer.data } : { name: 'error' }),
        () => finish({ name: 'error' }),
      )
    }, SEARCH_DEBOUNCE_MS)
    return () => {
      clearTimeout(timer)
      latest.current += 1
    }
  }, [text, attempt])

  return { state, retry: () => setAttempt((before) => before + 1) }
}
