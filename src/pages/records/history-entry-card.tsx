import { IconChevronDown, IconStarFilled } from '@tabler/icons-react'
import { memo } from 'react'
import { flushSync } from 'react-dom'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { recordModeLabelKey } from '../texts/formatters.ts'
import { useI18n } from '../texts/i18n.tsx'
import { RecordDetail } from './record-detail.tsx'
import { recordFailure, recordPreview } from './record-text.ts'
import classes from './records.module.css'
import type { RecordOperations } from './use-record-operations.ts'

interface HistoryEntryCardProps {
  entry: HistoryEntry
  timeLabel: string
  expanded: boolean
  activeTag?: string | null
  onToggleExpanded: (id: string) => void
  /** One object for all cards, so that a change in one record draws one row. */
  operations: RecordOperations
}

export const HistoryEntryCard = memo(function HistoryEntryCard(props: HistoryEntryCardProps) {
  const { entry, timeLabel, expanded, activeTag = null, onToggleExpanded, operations } = props
  const { t } = useI18n()
  const { title, snippet } = recordPreview(entry)
  const name = title || recordFailure(entry, t) || ''
  // The open record begins with the same words.
  const isRepeated = expanded && title !== '' && !entry.title?.trim()
  const detailId = `record-detail-${entry.id}`
  return (
    <li className={classes.card} data-expanded={expanded || undefined}>
      <button
        type="button"
        data-record-id={entry.id}
        aria-expanded={expanded}
        aria-controls={expanded ? detailId : undefined}
        className={classes.row}
        onClick={({ currentTarget }) => inPlace(currentTarget, () => onToggleExpanded(entry.id))}
      >
        <span className={classes.time}>{timeLabel}</span>
        {entry.mode !== 'dictation' && <span className={classes.mode}>{t(recordModeLabelKey(entry.mode))}</span>}
        {entry.status !== 'completed' && (
          <span className={classes.status} data-error={entry.status === 'error' || undefined}>
            {t(entry.status === 'error' ? 'records.status.error' : 'records.status.cancelled')}
          </span>
        )}
        <span className={classes.preview} data-failure={!title || undefined} data-repeated={isRepeated || undefined}>
          {name}
          {snippet && <span className={classes.snippet}> {snippet}</span>}
        </span>
        {entry.isFavorite && (
          <IconStarFilled size={14} aria-label={t('history.favorite')} className={classes.favorite} />
        )}
        <IconChevronDown size={16} aria-hidden="true" className={classes.chevron} />
      </button>
      {expanded && <RecordDetail entry={entry} activeTag={activeTag} id={detailId} label={name} {...operations} />}
    </li>
  )
})

/** Another record closes at the same time: were it a long one above, the clicked row would leave the view. */
function inPlace(row: HTMLElement, change: () => void): void {
  const before = row.getBoundingClientRect().top
  flushSync(change)
  row
    .closest('[data-overlayscrollbars-viewport]')
    ?.scrollBy({ top: row.getBoundingClientRect().top - before, behavior: 'instant' })
}
