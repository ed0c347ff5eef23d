import { Menu } from '@mantine/core'
import { IconDots, IconTrash } from '@tabler/icons-react'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { MemoTagCount } from '../../shared/records/types.ts'
import { desktopApi, whenAnswered } from '../desktop-api.ts'
import { useRouteRequest } from '../navigation/navigation.tsx'
import { getDateKey } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { walkRows } from '../ui/tab-keys.ts'
import { Tooltip } from '../ui/tooltip.tsx'
import { ClearAllHistoryDialog, useClearAllHistory } from './clear-all-history.tsx'
import { RecordsBody } from './records-body.tsx'
import {
  applyRecordsFilter,
  EMPTY_RECORDS_FILTER,
  groupRecordsByDay,
  isRecordsFilterActive,
  type RecordsFilter,
  selectRecordsSource,
} from './records-filter.ts'
import { RecordsFilterBar } from './records-filter-bar.tsx'
import { useRecordOperations } from './use-record-operations.ts'
import { useRecordsExport } from './use-records-export.ts'
import { useRecordsList } from './use-records-list.ts'

const SEARCH_DEBOUNCE_MS = 200

export function HistoryPage() {
  const { t } = useI18n()
  const notify = useNotify()
  const [filter, setFilter] = useState<RecordsFilter>(EMPTY_RECORDS_FILTER)
  const [queryInput, setQueryInput] = useState('')
  const [expandedId, setExpandedId] = useState<string | null>(null)
  const [targetId, setTargetId] = useState<string | null>(null)
  const [totalAll, setTotalAll] = useState<number | null>(null)
  const [tags, setTags] = useState<readonly MemoTagCount[]>([])
  const { state, list } = useRecordsList(selectRecordsSource(filter))

  const loadMeta = useCallback(() => {
    whenAnswered(desktopApi.memo.getAllTags(), (all) => {
      setTags(all)
      // With its last record a tag is gone, and would show an empty list.
      setFilter((before) =>
        before.tag && !all.some(({ tag }) => tag === before.tag) ? { ...before, tag: null } : before,
      )
    })
    whenAnswered(desktopApi.history.getAll({ page: 0, pageSize: 1, sortOrder: 'desc' }), ({ total }) =>
      setTotalAll(total),
    )
  }, [])
  useEffect(() => {
    loadMeta()
    return desktopApi.app.onDataChanged(() => {
      void list.reload()
      loadMeta()
    })
  }, [list, loadMeta])

  useEffect(() => {
    const adopt = () => setFilter((before) => (before.query === queryInput ? before : { ...before, query: queryInput }))
    const timer = setTimeout(adopt, SEARCH_DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [queryInput])

  const toggleExpanded = useCallback((id: string) => setExpandedId((before) => (before === id ? null : id)), [])
  const search = useCallback((query: string) => {
    setQueryInput(query)
    setFilter({ ...EMPTY_RECORDS_FILTER, query })
  }, [])
  const resetFilters = useCallback(() => search(''), [search])
  const toggleTag = (tag: string) => setFilter((before) => ({ ...before, tag: before.tag === tag ? null : tag }))

  const { operations, hidden } = useRecordOperations({
    list,
    onTagClick: toggleTag,
    onTagsChanged: loadMeta,
    onHidden: (id) => setExpandedId((before) => (before === id ? null : before)),
    onDeleted: loadMeta,
  })

  useRouteRequest('records', ({ query, recordId }) => {
    if (!query && !recordId) return
    search(query ?? '')
    if (recordId) {
      setExpandedId(recordId)
      setTargetId(recordId)
    }
  })

  const { entries, status } = state
  const shown = useMemo(() => applyRecordsFilter(entries, filter, hidden), [entries, filter, hidden])
  const groups = useMemo(() => groupRecordsByDay(shown, getDateKey), [shown])
  useRecordInView({
    targetId,
    isShown: shown.some((entry) => entry.id === targetId),
    isMissing: status === 'ready' && !entries.some((entry) => entry.id === targetId),
    fetchRecord: (id) => list.ensureRecord(id),
    onDone: () => setTargetId(null),
    onNotFound(id) {
      setTargetId((before) => (before === id ? null : before))
      setExpandedId((before) => (before === id ? null : before))
      notify({ message: t('records.notFound'), severity: 'warning' })
    },
  })

  const isFilterActive = isRecordsFilterActive(filter)
  // What can still be brought back is gone for whoever deleted it.
  const beingDeleted = entries.filter(({ id }) => hidden.has(id)).length
  const isEmpty =
    !isFilterActive && status === 'ready' && shown.length === 0 && (totalAll ?? state.total) === beingDeleted
  const clearAll = useClearAllHistory((deleted) => {
    if (deleted) list.forgetPinned()
    void list.reload()
    loadMeta()
    notify(
      deleted
        ? { message: t('records.clearAllDone'), severity: 'success' }
        : { message: t('records.clearAllFailed'), severity: 'error' },
    )
  })
  const records = useRecordsExport(filter)

  return (
    <Page onKeyDown={walkRows}>
      <PageHeader
        title={t('nav.records')}
        count={totalAll === null ? null : t('history.entries', { count: Math.max(0, totalAll - beingDeleted) })}
        action={
          <>
            <Tooltip label={t('records.exportHint')} multiline maw={320}>
              <PhysicalButton busy={records.isExporting} disabled={isEmpty} onClick={records.start}>
                {t('memo.export')}
              </PhysicalButton>
            </Tooltip>
            <Menu position="bottom-end">
              <Menu.Target>
                <PhysicalButton aria-label={t('records.more')}>
                  <IconDots size={16} />
                </PhysicalButton>
              </Menu.Target>
              <Menu.Dropdown>
                <Menu.Item
                  color="var(--vy-status-danger)"
                  leftSection={<IconTrash size={15} />}
                  disabled={isEmpty}
                  onClick={clearAll.request}
                >
                  {t('records.clearAllAction')}
                </Menu.Item>
              </Menu.Dropdown>
            </Menu>
          </>
        }
      />
      <ClearAllHistoryDialog
        state={clearAll.state}
        filtered={isFilterActive}
        onCancel={clearAll.cancel}
        onConfirm={() => void clearAll.confirm()}
      />
      {!isEmpty && (status !== 'error' || isFilterActive) && (
        <RecordsFilterBar
          queryInput={queryInput}
          filter={filter}
          // Of a long list only the beginning is loaded.
          found={shown.length === entries.length ? state.total : shown.length}
          isActive={isRecordsFilterActive({ ...filter, query: queryInput })}
          tags={tags}
          onQueryChange={setQueryInput}
          onChange={(change) => setFilter((before) => ({ ...before, ...change }))}
          onToggleTag={toggleTag}
          onReset={resetFilters}
        />
      )}
      <RecordsBody
        state={state}
        list={list}
        groups={groups}
        isEmpty={isEmpty}
        isFilterActive={isFilterActive}
        activeTag={filter.tag}
        query={filter.query}
        expandedId={expandedId}
        operations={operations}
        onToggleExpanded={toggleExpanded}
        onResetFilters={resetFilters}
      />
    </Page>
  )
}

interface RecordInView {
  targetId: string | null
  isShown: boolean
  /** The list is there and does not hold the record. */
  isMissing: boolean
  fetchRecord: (id: string) => Promise<boolean>
  onDone: () => void
  onNotFound: (id: string) => void
}

/** Brings the record that another page asked for to the top, fetching it where no page holds it. */
function useRecordInView({ targetId, isShown, isMissing, ...actions }: RecordInView): void {
  const tried = useRef<string | null>(null)
  const latest = useRef(actions)
  latest.current = actions
  useEffect(() => {
    if (!targetId) {
      tried.current = null
      return
    }
    if (isShown) {
      const row = document.querySelector<HTMLElement>(`[data-record-id="${CSS.escape(targetId)}"]`)
      row?.scrollIntoView({ block: 'start' })
      row?.focus({ preventScroll: true })
      latest.current.onDone()
    } else if (isMissing && tried.current !== targetId) {
      tried.current = targetId
      void latest.current.fetchRecord(targetId).then((isFound) => {
        if (!isFound) latest.current.onNotFound(targetId)
      })
    }
  }, [targetId, isShown, isMissing])
}
