import { Group, Skeleton } from '@mantine/core'
import { IconAlertTriangle, IconSearchOff } from '@tabler/icons-react'
import { type CSSProperties, memo, type ReactNode, useEffect, useRef, useState } from 'react'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { BindingKeycaps } from '../keys/keycaps.tsx'
import { useKeyBindingMap } from '../keys/use-key-binding-map.ts'
import { useShortcutsOn } from '../keys/use-shortcuts-on.ts'
import { useAppNavigation } from '../navigation/navigation.tsx'
import { openSettings } from '../navigation/window-events.ts'
import { formatClockTime, formatDayLabel } from '../texts/formatters.ts'
import { type I18n, useI18n } from '../texts/i18n.tsx'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { HistoryEntryCard } from './history-entry-card.tsx'
import classes from './records.module.css'
import { type DayGroup, groupRecordsByDay, recordDayKind } from './records-filter.ts'
import { hasMoreRecords, type RecordsListState, type RecordsListStore } from './records-list-store.ts'
import type { RecordOperations } from './use-record-operations.ts'

interface RecordsBodyProps {
  state: RecordsListState
  list: RecordsListStore
  groups: readonly DayGroup[]
  isEmpty: boolean
  isFilterActive: boolean
  activeTag: string | null
  query: string
  expandedId: string | null
  operations: RecordOperations
  onToggleExpanded: (id: string) => void
  onResetFilters: () => void
}

/** Drawn only when the records change, not with every letter typed into the search. */
export const RecordsBody = memo(function RecordsBody(props: RecordsBodyProps) {
  const { state, list, groups, isEmpty } = props
  const { t, locale } = useI18n()
  if (state.status === 'loading') return <LoadingRows />
  if (state.status === 'error') {
    return (
      <EmptyStateCard
        icon={<IconAlertTriangle />}
        message={t('records.loadError.title')}
        description={t('records.loadError.description')}
        action={<SmallButton onClick={() => void list.reload()}>{t('common.retry')}</SmallButton>}
      />
    )
  }
  if (isEmpty) return <NoRecords />
  if (groups.length === 0) return <NoResults {...props} />
  return (
    <>
      {groups.map(({ key, ts, entries }, index) => (
        <section key={key} aria-label={dayHeading(ts, t, locale)}>
          <div className={classes.dayHead}>
            <PhosphorText variant="label" component="h2" style={{ color: 'var(--vy-text-secondary)' }}>
              {dayHeading(ts, t, locale)}
            </PhosphorText>
            {/* The rest of the last day may not be loaded yet. */}
            {(index < groups.length - 1 || !hasMoreRecords(state)) && (
              <PhosphorText variant="micro">{t('history.count', { count: entries.length })}</PhosphorText>
            )}
          </div>
          {byQuarterOfDay(entries).map((quarter) => (
            <RecordRows
              key={quarter.key}
              entries={quarter.entries}
              expandedId={quarter.entries.some(({ id }) => id === props.expandedId) ? props.expandedId : null}
              activeTag={props.activeTag}
              operations={props.operations}
              onToggleExpanded={props.onToggleExpanded}
            />
          ))}
        </section>
      ))}
      <ListFooter state={state} onLoadMore={() => void list.loadMore()} />
    </>
  )
})

/**
 * A day in up to four lists, so that the browser can leave out those that are far from the view. A record
 * stays in its list whatever comes before or after it, and so keeps what is being typed into it.
 */
function byQuarterOfDay(entries: readonly HistoryEntry[]): DayGroup[] {
  return groupRecordsByDay(entries, (timestamp) => String(Math.floor(new Date(timestamp).getHours() / 6)))
}

interface RecordRowsProps
  extends Pick<RecordsBodyProps, 'activeTag' | 'expandedId' | 'operations' | 'onToggleExpanded'> {
  entries: readonly HistoryEntry[]
}

/** Rows whose records are the same objects as before stay as they are: another page costs only its own rows. */
const RecordRows = memo(
  function RecordRows({ entries, expandedId, ...card }: RecordRowsProps) {
    const { locale } = useI18n()
    return (
      <ul className={classes.cards} style={{ '--records': entries.length } as CSSProperties}>
        {entries.map((entry) => (
          <HistoryEntryCard
            key={entry.id}
            entry={entry}
            timeLabel={formatClockTime(entry.createdAt, locale)}
            expanded={expandedId === entry.id}
            {...card}
          />
        ))}
      </ul>
    )
  },
  ({ entries: before, ...old }, { entries, ...next }) =>
    before.length === entries.length &&
    before.every((entry, index) => entry === entries[index]) &&
    (Object.keys(next) as (keyof typeof next)[]).every((name) => old[name] === next[name]),
)

function dayHeading(timestamp: number, t: I18n['t'], locale: string): string {
  const kind = recordDayKind(timestamp, Date.now())
  return kind === 'earlier' ? formatDayLabel(timestamp, locale) : t(`date.${kind}`)
}

const SmallButton = (props: { busy?: boolean; onClick: () => void; children: ReactNode }) => (
  <PhysicalButton size="sm" {...props} />
)

function LoadingRows() {
  const { t } = useI18n()
  return (
    <div role="status" aria-busy="true" aria-label={t('records.loading')} className={classes.loading}>
      {[0, 1, 2, 3, 4, 5].map((row) => (
        <Skeleton key={row} height={20} width={`${88 - ((row * 17) % 40)}%`} />
      ))}
    </div>
  )
}

function NoRecords() {
  const { t } = useI18n()
  const binding = useKeyBindingMap()?.dictation?.[0]
  const areOn = useShortcutsOn()
  return (
    <EmptyStateCard
      message={t('records.empty.title')}
      description={t('records.empty.description')}
      action={
        binding && areOn ? (
          <span className={classes.shortcut}>
            {t('records.empty.shortcut')} <BindingKeycaps binding={binding} size="sm" />
          </span>
        ) : (
          <>
            <span className={classes.shortcut}>{t(areOn ? 'records.empty.unbound' : 'error.hotkeysOff')}</span>
            <SmallButton onClick={() => openSettings('general')}>{t('records.empty.setShortcut')}</SmallButton>
          </>
        )
      }
    />
  )
}

function NoResults({ state, list, isFilterActive, query, onResetFilters }: RecordsBodyProps) {
  const { t } = useI18n()
  const { navigate } = useAppNavigation()
  const [isAsked, setIsAsked] = useState(false)
  const hasMore = hasMoreRecords(state)
  const isSearching = isAsked && hasMore && !state.loadMoreFailed
  // Page after page, until there is something to show: a busy day fills one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each answer leads to the next page
  useEffect(() => {
    if (isSearching) void list.loadMore()
  }, [isSearching, list, state])
  const searchOlder = () => {
    setIsAsked(true)
    void list.loadMore()
  }
  return (
    <EmptyStateCard
      icon={<IconSearchOff />}
      message={t('records.noResults.title')}
      description={
        hasMore ? t('records.noResults.partial', { count: state.entries.length }) : t('records.noResults.description')
      }
      action={
        <Group gap={8}>
          {hasMore && (
            <SmallButton busy={isSearching} onClick={searchOlder}>
              {t(isSearching ? 'records.loadingMore' : 'records.searchOlder')}
            </SmallButton>
          )}
          {isFilterActive && <SmallButton onClick={onResetFilters}>{t('records.filter.clear')}</SmallButton>}
          {query.trim() && (
            <SmallButton onClick={() => navigate('search', { query })}>{t('unifiedSearch.homeHint')}</SmallButton>
          )}
        </Group>
      }
    />
  )
}

function ListFooter({ state, onLoadMore }: { state: RecordsListState; onLoadMore: () => void }) {
  const { t } = useI18n()
  const footer = useRef<HTMLDivElement>(null)
  const latest = useRef(onLoadMore)
  latest.current = onLoadMore
  const { loadingMore, loadMoreFailed, entries } = state
  const hasMore = hasMoreRecords(state)

  // biome-ignore lint/correctness/useExhaustiveDependencies: watched anew with each answer, so that pages keep coming
  useEffect(() => {
    if (!footer.current || !hasMore || loadingMore || loadMoreFailed) return
    const observer = new IntersectionObserver(
      (changes) => changes.some((change) => change.isIntersecting) && latest.current(),
      // The page scrolls inside the window, where a margin of the window's own doesn't reach.
      { scrollMargin: '240px 0px' },
    )
    observer.observe(footer.current)
    return () => observer.disconnect()
  }, [hasMore, loadingMore, loadMoreFailed, entries])

  if (!hasMore && !loadMoreFailed) return null
  const label = loadingMore ? 'records.loadingMore' : loadMoreFailed ? 'common.retry' : 'records.loadMore'
  return (
    <div ref={footer} className={classes.footer}>
      {loadMoreFailed && <span role="alert">{t('records.loadMoreError')}</span>}
      <SmallButton busy={loadingMore} onClick={onLoadMore}>
        {t(label)}
      </SmallButton>
      <PhosphorText variant="meta">{t('records.shown', { shown: entries.length, total: state.total })}</PhosphorText>
    </div>
  )
}
