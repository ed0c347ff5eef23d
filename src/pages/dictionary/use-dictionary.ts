import { useCallback, useEffect, useRef, useState } from 'react'
import type { DictionaryEntry, DictionaryListPage } from '../../shared/dictionary/types.ts'
import type { IPCResult } from '../../shared/errors.ts'
import { desktopApi } from '../desktop-api.ts'

const PAGE_SIZE = 50

interface DictionaryState {
  entries: readonly DictionaryEntry[]
  total: number
  page: number
  totalPages: number
  isLoading: boolean
  isLoadingMore: boolean
  hasFailed: boolean
}

function fetchPage(query: string, page: number): Promise<IPCResult<DictionaryListPage>> {
  return query
    ? desktopApi.dictionary.search({ query, page, pageSize: PAGE_SIZE })
    : desktopApi.dictionary.getAll({ page, pageSize: PAGE_SIZE })
}

/** The terms that match a search, page by page. Only the newest question's answer counts. */
export function useDictionary(searchText: string) {
  const query = searchText.trim()
  const [state, setState] = useState<DictionaryState>({
    entries: [],
    total: 0,
    page: 0,
    totalPages: 0,
    isLoading: true,
    isLoadingMore: false,
    hasFailed: false,
  })
  const latest = useRef(0)
  /** A deletion reloads the list when its notice ends, and the user may search for something else by then. */
  const latestQuery = useRef(query)
  latestQuery.current = query

  const reload = useCallback(async () => {
    latest.current += 1
    const number = latest.current
    setState((before) => ({ ...before, isLoading: true }))
    const answer = await fetchPage(latestQuery.current, 0).catch(() => null)
    if (number !== latest.current) return
    setState((before) => ({
      ...before,
      ...(answer?.success && {
        entries: answer.data.entries,
        total: answer.data.total,
        totalPages: answer.data.totalPages,
        page: 0,
      }),
      hasFailed: !answer?.success,
      isLoading: false,
    }))
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another search is another list
  useEffect(() => void reload(), [reload, query])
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
    const answer = await fetchPage(query, state.page + 1).catch(() => null)
    setState((before) => {
      if (number !== latest.current || !answer?.success) return { ...before, isLoadingMore: false }
      const { entries, page, total, totalPages } = answer.data
      const known = new Set(before.entries.map(({ id }) => id))
      const added = entries.filter(({ id }) => !known.has(id))
      return { ...before, entries: [...before.entries, ...added], page, total, totalPages, isLoadingMore: false }
    })
    return number !== latest.current || Boolean(answer?.success)
  }

  return { ...state, query, reload, loadMore }
}
