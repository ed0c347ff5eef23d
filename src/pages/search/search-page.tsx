import { Skeleton } from '@mantine/core'
import {
  IconAlertTriangle,
  IconArrowLeft,
  IconFileText,
  IconSearch,
  IconSearchOff,
  IconUsersGroup,
} from '@tabler/icons-react'
import { type KeyboardEvent, useState } from 'react'
import { withShownSpeakers } from '../../shared/meetings/transcript-lines.ts'
import type { UnifiedSearchResult } from '../../shared/records/types.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { useAppNavigation, useRouteRequest } from '../navigation/navigation.tsx'
import { formatWith } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useDeferredHidden, withoutHidden } from '../tools/use-deferred-delete.ts'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SearchInput } from '../ui/search-input.tsx'
import { walkRows } from '../ui/tab-keys.ts'
import classes from './search.module.css'
import { type SearchState, useSearch } from './use-search.ts'

export function UnifiedSearchPage() {
  const { t } = useI18n()
  const { back } = useAppNavigation()
  const [query, setQuery] = useState('')
  const { state, retry } = useSearch(query)
  const hidden = useDeferredHidden()
  useRouteRequest('search', (params) => setQuery(params.query ?? ''))

  const results = state.name === 'ready' ? withoutHidden(state.reply.results, hidden) : []
  const count = state.name === 'ready' && state.reply.total - (state.reply.results.length - results.length)
  const countText = count === false ? '' : t('unifiedSearch.resultCount', { count })
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape' && !query.trim()) back()
    walkRows(event)
  }

  return (
    <Page onKeyDown={onKeyDown}>
      <PageHeader
        title={t('unifiedSearch.title')}
        description={t('unifiedSearch.description')}
        count={countText}
        action={
          <IconButton size="lg" label={t('unifiedSearch.back')} onClick={back}>
            <IconArrowLeft size={18} />
          </IconButton>
        }
      />
      <SearchInput
        value={query}
        onChange={setQuery}
        placeholder={t('unifiedSearch.placeholder')}
        found={count === false ? undefined : count}
        shortcut="Ctrl K"
        autoFocus
      />
      <div className={classes.body}>
        <Results state={state} results={results} onRetry={retry} />
      </div>
    </Page>
  )
}

interface ResultsProps {
  state: SearchState
  results: readonly UnifiedSearchResult[]
  onRetry: () => void
}

function Results({ state, results, onRetry }: ResultsProps) {
  const { t } = useI18n()
  if (state.name === 'loading') return <LoadingRows />
  if (state.name === 'error') {
    return (
      <EmptyStateCard
        icon={<IconAlertTriangle />}
        message={t('unifiedSearch.loadErrorTitle')}
        description={t('unifiedSearch.loadErrorDescription')}
        action={
          <PhysicalButton size="sm" onClick={onRetry}>
            {t('unifiedSearch.retry')}
          </PhysicalButton>
        }
      />
    )
  }
  if (state.name !== 'ready') {
    return (
      <EmptyStateCard
        icon={<IconSearch />}
        message={t('unifiedSearch.promptTitle')}
        description={t('unifiedSearch.promptDescription')}
      />
    )
  }
  if (results.length === 0) {
    return (
      <EmptyStateCard
        icon={<IconSearchOff />}
        message={t('unifiedSearch.noResultsTitle')}
        description={t('unifiedSearch.noResultsDescription', { query: state.reply.query })}
      />
    )
  }
  const { results: listed, total } = state.reply
  return (
    <>
      <ul aria-label={t('unifiedSearch.resultsLabel')} className={classes.results}>
        {results.map((hit) => (
          <li key={`${hit.source}:${hit.id}`}>
            <HitRow hit={hit} />
          </li>
        ))}
      </ul>
      {total > listed.length && (
        <PhosphorText variant="meta" component="p" style={{ padding: '12px 8px' }}>
          {t('unifiedSearch.newestOnly', { shown: listed.length })}
        </PhosphorText>
      )}
    </>
  )
}

function LoadingRows() {
  const { t } = useI18n()
  return (
    <div aria-busy="true" role="status" aria-label={t('unifiedSearch.loading')}>
      {[0, 1, 2, 3, 4].map((row) => (
        <div key={row} className={classes.row}>
          <Skeleton circle height={18} width={18} />
          <div className={classes.rowMain}>
            <Skeleton height={12} width={`${52 + 7 * row}%`} mb={10} />
            <Skeleton height={10} width={`${78 - 5 * row}%`} />
          </div>
        </div>
      ))}
    </div>
  )
}

const MATCH_LABELS: Record<string, TextKey> = {
  title: 'unifiedSearch.matchedTitle',
  content: 'unifiedSearch.matchedContent',
  transcript: 'unifiedSearch.matchedTranscript',
}

function HitRow({ hit }: { hit: UnifiedSearchResult }) {
  const { t, locale } = useI18n()
  const { navigate } = useAppNavigation()
  const isRecord = hit.source === 'record'
  const kind = isRecord ? 'Record' : 'Meeting'
  const ownTitle = hit.title?.trim()
  const title = ownTitle || t(`unifiedSearch.untitled${kind}`)
  const source = t(`unifiedSearch.source${kind}`)
  const match = MATCH_LABELS[hit.matchedField]
  const excerpt = withShownSpeakers(hit.excerpt, t)
  const Icon = isRecord ? IconFileText : IconUsersGroup
  return (
    <button
      type="button"
      className={classes.row}
      aria-label={t('unifiedSearch.openResult', { source, title: ownTitle || excerpt || title })}
      onClick={() =>
        isRecord
          ? navigate('records', { recordId: hit.id })
          : navigate('meetings', { meetingSessionId: hit.id, meetingTimestampMs: hit.timestampMs })
      }
    >
      <Icon size={18} aria-hidden="true" className={classes.icon} />
      <span className={classes.rowMain}>
        <span className={classes.rowHead}>
          <PhosphorText
            variant={ownTitle ? 'compact' : 'meta'}
            component="h2"
            style={{ fontWeight: ownTitle ? 500 : 400 }}
          >
            {title}
          </PhosphorText>
          <PhosphorText variant="meta">
            {source} · {match && t(match)}
          </PhosphorText>
        </span>
        <span className={classes.excerpt} data-alone={!ownTitle || undefined}>
          {excerpt || t('unifiedSearch.noPreview')}
        </span>
      </span>
      <SearchDate timestamp={hit.occurredAt} locale={locale} />
    </button>
  )
}

function SearchDate({ timestamp, locale }: { timestamp: number; locale: string }) {
  const date = new Date(timestamp)
  if (!Number.isFinite(timestamp) || Number.isNaN(date.getTime())) return <time />
  return (
    <time dateTime={date.toISOString()} className={classes.date}>
      {formatWith(timestamp, locale, { year: 'numeric', month: 'short', day: 'numeric' })}
    </time>
  )
}
