import { Menu } from '@mantine/core'
import { IconChevronDown, IconPlus } from '@tabler/icons-react'
import { useEffect, useState } from 'react'
import type { DictionaryEntry, DictionaryFormat } from '../../shared/dictionary/types.ts'
import { errorText } from '../../shared/errors/explain-error.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import { answerOf, desktopApi, isDeleted } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { ItemButtons } from '../tools/item-buttons.tsx'
import { ToolLoadError, ToolLoading, ToolRow } from '../tools/tool-list.tsx'
import classes from '../tools/tools.module.css'
import { useDeferredDelete, withoutHidden } from '../tools/use-deferred-delete.ts'
import { EmptyStateCard } from '../ui/empty-state-card.tsx'
import { useNotify } from '../ui/notices.tsx'
import { Page } from '../ui/page.tsx'
import { PageHeader } from '../ui/page-header.tsx'
import { PhysicalButton } from '../ui/physical-button.tsx'
import { SearchInput } from '../ui/search-input.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import { DictionaryDialog } from './dictionary-dialog.tsx'
import { useDictionary } from './use-dictionary.ts'

export function DictionaryPage() {
  const { t } = useI18n()
  const notify = useNotify()
  const [search, setSearch] = useState('')
  const dictionary = useDictionary(search)
  const { hidden, remove } = useDeferredDelete()
  /** The term in the dialog, "new" for one that is being added, null while it is closed. */
  const [edited, setEdited] = useState<DictionaryEntry | 'new' | null>(null)
  const { reload } = dictionary

  useEffect(
    () =>
      desktopApi.app.onDataChanged((event) => {
        if (event.type === 'cloud-sync' && event.entities.includes('dictionary')) void reload()
      }),
    [reload],
  )

  const visible = withoutHidden(dictionary.entries, hidden)
  const total = Math.max(0, dictionary.total - (dictionary.entries.length - visible.length))
  const isFirstLoad = dictionary.isLoading && dictionary.entries.length === 0
  const isEmpty = !isFirstLoad && !dictionary.hasFailed && !dictionary.query && total === 0
  const files = useDictionaryFiles(reload)

  const deleteEntry = ({ id, word }: DictionaryEntry) =>
    remove({
      id,
      message: t('tools.dictionary.deleted', { word }),
      commit: () => isDeleted(desktopApi.dictionary.delete({ id })),
      onCommitted: () => void reload(),
    })
  const loadMore = async () => {
    if (!(await dictionary.loadMore())) notify({ message: t('tools.dictionary.loadFailed'), severity: 'error' })
  }
  const addButton = (
    <PhysicalButton tone="accent" leftSection={<IconPlus size={16} />} onClick={() => setEdited('new')}>
      {t('tools.dictionary.add')}
    </PhysicalButton>
  )

  return (
    <Page>
      <PageHeader
        title={t('nav.dictionary')}
        count={isFirstLoad ? null : t('dictionary.words', { count: total })}
        description={t('tools.dictionary.description')}
        action={
          <>
            <FileMenu label={t('dictionary.import')} disabled={files.isBusy} onPick={files.importFile} />
            <FileMenu label={t('dictionary.export')} disabled={files.isBusy || isEmpty} onPick={files.exportFile} />
            {addButton}
          </>
        }
      />
      <SearchInput
        value={search}
        onChange={setSearch}
        placeholder={t('tools.dictionary.search')}
        found={dictionary.query ? total : undefined}
      />
      {dictionary.hasFailed && (
        <ToolLoadError message={t('tools.dictionary.loadFailed')} onRetry={() => void reload()} />
      )}
      {isFirstLoad ? (
        <ToolLoading />
      ) : visible.length > 0 ? (
        <ul aria-label={t('nav.dictionary')} className={classes.list}>
          {visible.map((entry) => (
            <DictionaryRow
              key={entry.id}
              entry={entry}
              onEdit={() => setEdited((open) => open ?? entry)}
              onDelete={() => deleteEntry(entry)}
            />
          ))}
        </ul>
      ) : (
        !dictionary.hasFailed && (
          <div className={classes.emptyState}>
            {dictionary.query ? (
              <EmptyStateCard message={t('dictionary.noResults')} description={t('tools.dictionary.noResultsHint')} />
            ) : (
              <EmptyStateCard
                message={t('tools.dictionary.empty')}
                description={t('tools.dictionary.emptyHint')}
                action={addButton}
              />
            )}
          </div>
        )
      )}
      {dictionary.hasMore && visible.length > 0 && (
        <div className={classes.more}>
          <PhysicalButton busy={dictionary.isLoadingMore} onClick={() => void loadMore()}>
            {dictionary.isLoadingMore ? t('common.loading') : t('tools.loadMore', { shown: visible.length, total })}
          </PhysicalButton>
        </div>
      )}
      {edited && (
        <DictionaryDialog
          entry={edited === 'new' ? null : edited}
          onClose={() => setEdited(null)}
          onSaved={() => {
            setEdited(null)
            void reload()
          }}
        />
      )}
    </Page>
  )
}

interface DictionaryRowProps {
  entry: DictionaryEntry
  onEdit: () => void
  onDelete: () => void
}

function DictionaryRow({ entry, onEdit, onDelete }: DictionaryRowProps) {
  const { t } = useI18n()
  const { word, pronunciation, category } = entry
  return (
    <ToolRow>
      <span className={classes.grow}>
        {word}
        {pronunciation && (
          <span className={classes.aside}>{t('tools.dictionary.pronunciationValue', { value: pronunciation })}</span>
        )}
      </span>
      <span className={classes.meta}>{t(`mobile.dictionary.category.${category}`)}</span>
      <span className={classes.rowActions}>
        <ItemButtons name={word} onEdit={onEdit} onDelete={onDelete} />
      </span>
    </ToolRow>
  )
}

interface FileMenuProps {
  label: string
  disabled: boolean
  onPick: (format: DictionaryFormat) => void
}

function FileMenu({ label, disabled, onPick }: FileMenuProps) {
  const { t } = useI18n()
  return (
    <Menu position="bottom-end" disabled={disabled}>
      <Menu.Target>
        <PhysicalButton disabled={disabled} trailingIcon={<IconChevronDown />}>
          {label}
        </PhysicalButton>
      </Menu.Target>
      <Menu.Dropdown>
        <Menu.Item onClick={() => onPick('json')}>{t('tools.dictionary.formatJson')}</Menu.Item>
        <Menu.Item onClick={() => onPick('csv')}>{t('tools.dictionary.formatCsv')}</Menu.Item>
      </Menu.Dropdown>
    </Menu>
  )
}

/** The main process asks for the file itself. One import or export runs at a time. */
function useDictionaryFiles(reload: () => Promise<void>) {
  const { t } = useI18n()
  const notify = useNotify()
  const { isBusy, exclusively } = useExclusive()
  const importFile = (format: DictionaryFormat) =>
    void exclusively(async () => {
      const answer = await answerOf(desktopApi.dictionary.import({ filePath: '', format }))
      if (!answer.success) {
        notify({ message: joinSentences(t('dictionary.importFailed'), errorText(answer.error, t)), severity: 'error' })
        return
      }
      const { imported, skipped, errors } = answer.data
      // Whoever closes the dialog knows it.
      if (imported + skipped + errors === 0) return
      notify({
        message: t('dictionary.importedCount', { imported, skipped, errors }),
        severity: errors > 0 ? 'warning' : 'success',
      })
      await reload()
    })
  const exportFile = (format: DictionaryFormat) =>
    void exclusively(async () => {
      const answer = await answerOf(desktopApi.dictionary.export({ format }))
      // Whoever closes the dialog knows it.
      if (!answer.success && answer.error.reason?.key === 'error.cancelled') return
      notify(
        answer.success
          ? { message: t('dictionary.exported'), severity: 'success' }
          : { message: joinSentences(t('dictionary.exportFailed'), errorText(answer.error, t)), severity: 'error' },
      )
    })
  return { isBusy, importFile, exportFile }
}
