import { useCallback, useEffect, useRef, useState } from 'react'
import type { DictionaryEntry, DictionaryListPage } from '../../shared/dictionary/types.ts'
import type { IPCResult } from '../../shared/errors.ts'
import { desktopApi } from '../desktop-api.ts'

const PAGE_SIZE = 50

interface DictionaryState {
  entries: readonly DictionaryEntry[]
  total: number
  hasMore: boolean
  isLoading: boolean
  isLoadingMore: boolean
  hasFailed: boolean
}

function fetchPage(query: string, page: number, pageSize = PAGE_SIZE): Promise<IPCResult<DictionaryListPage>> {
  return query
    ? desktopApi.dictionary.search({ query, page, pageSize })
    : desktopApi.dictionary.getAll({ page, pageSize })
}

/** The terms that match a search, page by page. Only the newest question's answer counts. */
export function useDictionary(searchText: string) {
  const query = searchText.trim()
  const [state, setState] = useState<DictionaryState>({
    entries: [],
    total: 0,
    hasMore: false,
    isLoading: true,
    isLoadingMore: false,
    hasFailed: false,
  })
  const latest = useRef(0)
  /** A deletion reloads the list when its notice ends, and the user may search for something else by then. */
  const latestQuery = useRef(query)
  latestQuery.current = query
  const loadedPages = useRef(1)

  /** All that is shown, in one request: whoever edits a word far down stays there. */
  const reload = useCallback(async () => {
    latest.current += 1
    const number = latest.current
    setState((before) => ({ ...before, isLoading: true }))
    const answer = await fetchPage(latestQuery.current, 0, loadedPages.current * PAGE_SIZE).catch(() => null)
    if (number !== latest.current) return
    setState((before) => ({
      ...before,
      ...(answer?.success && {
        entries: answer.data.entries,
        total: answer.data.total,
        hasMore: loadedPages.current * PAGE_SIZE < answer.data.total,
      }),
      hasFailed: !answer?.success,
      isLoading: false,
    }))
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another search is another list
  useEffect(() => {
    loadedPages.current = 1
    void reload()
  }, [reload, query])
  useEffect(
    () => () => {
      latest.current += 1
    },
    [],
  )

  /** Answers false where the page could not be read. */
  const loadMore = async (): Promise<boolean> => {
    if (state.isLoadingMore) return true
    const number = latest.current
    setState((before) => ({ ...before, isLoadingMore: true }))
    const answer = await fetchPage(query, loadedPages.current).catch(() => null)
    if (number !== latest.current || !answer?.success) {
      setState((before) => ({ ...before, isLoadingMore: false }))
      return number !== latest.current
    }
    loadedPages.current += 1
    const { entries, total } = answer.data
    const hasMore = loadedPages.current * PAGE_SIZE < total
    setState((before) => {
      const known = new Set(before.entries.map(({ id }) => id))
      const added = entries.filter(({ id }) => !known.has(id))
      return { ...before, entries: [...before.entries, ...added], total, hasMore, isLoadingMore: false }
    })
    return true
  }

  return { ...state, query, reload, loadMore }
}
