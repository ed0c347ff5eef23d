import { IconStar, IconStarFilled } from '@tabler/icons-react'
import { type ReactNode, useState } from 'react'
import type { MemoTagCount } from '../../shared/records/types.ts'
import type { TextKey } from '../../shared/texts/text-key.ts'
import { useI18n } from '../texts/i18n.tsx'
import { LinkButton } from '../ui/link-button.tsx'
import { SearchInput } from '../ui/search-input.tsx'
import { TagName } from './record-tags.tsx'
import classes from './records.module.css'
import { RECORD_MODE_FILTERS, type RecordModeFilter, type RecordsFilter } from './records-filter.ts'

const VISIBLE_TAGS = 12

const MODE_LABELS: Record<RecordModeFilter, TextKey> = {
  all: 'records.filter.all',
  dictation: 'record.mode.dictation',
  caption: 'record.mode.caption',
  file: 'record.mode.file',
  commandTranslate: 'records.filter.commandTranslate',
}

interface RecordsFilterBarProps {
  queryInput: string
  filter: RecordsFilter
  /** How many records there are for it. */
  found: number
  isActive: boolean
  tags: readonly MemoTagCount[]
  onQueryChange: (query: string) => void
  onChange: (change: Partial<RecordsFilter>) => void
  onToggleTag: (tag: string) => void
  onReset: () => void
}

export function RecordsFilterBar(props: RecordsFilterBarProps) {
  const { queryInput, filter, found, isActive, tags, onQueryChange, onChange, onToggleTag, onReset } = props
  const { t } = useI18n()
  return (
    <div className={classes.filterBar}>
      <SearchInput
        value={queryInput}
        onChange={onQueryChange}
        placeholder={t('records.searchPlaceholder')}
        found={isActive ? found : undefined}
      />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields */}
      <div role="group" aria-label={t('records.filter.label')} className={classes.chips}>
        {RECORD_MODE_FILTERS.map((mode) => (
          <FilterChip key={mode} pressed={filter.mode === mode} onClick={() => onChange({ mode })}>
            {t(MODE_LABELS[mode])}
          </FilterChip>
        ))}
        <span className={classes.chipPair}>
          <span aria-hidden="true" className={classes.chipDivider} />
          <FilterChip pressed={filter.favoritesOnly} onClick={() => onChange({ favoritesOnly: !filter.favoritesOnly })}>
            {filter.favoritesOnly ? <IconStarFilled size={13} /> : <IconStar size={13} />}
            {t('records.filter.favorites')}
          </FilterChip>
        </span>
        {isActive && <LinkButton onClick={onReset}>{t('records.filter.clear')}</LinkButton>}
      </div>
      {tags.length > 0 && <TagChips tags={tags} selected={filter.tag} onToggle={onToggleTag} />}
    </div>
  )
}

interface TagChipsProps {
  tags: readonly MemoTagCount[]
  selected: string | null
  onToggle: (tag: string) => void
}

function TagChips({ tags, selected, onToggle }: TagChipsProps) {
  const { t } = useI18n()
  const [showsAll, setShowsAll] = useState(false)
  const shown = tags.filter(({ tag }, index) => showsAll || index < VISIBLE_TAGS || tag === selected)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form fields
    <div role="group" aria-label={t('records.tags.filterAria')} className={classes.chips}>
      <span className={classes.chipsLabel}>{t('records.tags.label')}</span>
      {shown.map(({ tag, count }) => (
        <FilterChip key={tag} pressed={tag === selected} onClick={() => onToggle(tag)}>
          <TagName tag={tag} /> <span className={classes.chipCount}>{count}</span>
        </FilterChip>
      ))}
      {(shown.length < tags.length || (showsAll && tags.length > VISIBLE_TAGS)) && (
        <LinkButton onClick={() => setShowsAll((before) => !before)}>
          {showsAll ? t('records.tags.showLess') : t('records.tags.showAll', { count: tags.length - shown.length })}
        </LinkButton>
      )}
    </div>
  )
}

function FilterChip({ pressed, onClick, children }: { pressed: boolean; onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" aria-pressed={pressed} className={classes.chip} onClick={onClick}>
      {children}
    </button>
  )
}
