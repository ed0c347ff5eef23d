import { reasonOr } from '../../shared/errors/explain-error.ts'
import { answerOf, desktopApi } from '../desktop-api.ts'
import { useI18n } from '../texts/i18n.tsx'
import { useNotify } from '../ui/notices.tsx'
import { useExclusive } from '../ui/use-exclusive.ts'
import type { RecordsFilter } from './records-filter.ts'

/** Writes the records that the filters select, the ones not loaded here included, to a Markdown file. */
export function useRecordsExport({ query, tag, mode, favoritesOnly }: RecordsFilter) {
  const { t } = useI18n()
  const notify = useNotify()
  const { isBusy, exclusively } = useExclusive()

  const start = async () => {
    const answer = await answerOf(
      desktopApi.memo.export({
        format: 'markdown',
        includeUntagged: tag === null,
        ...(tag !== null && { tag }),
        ...(mode !== 'all' && { mode }),
        ...(favoritesOnly && { isFavorite: true }),
        ...(query.trim() && { search: query.trim() }),
      }),
    )
    if (!answer.success) notify({ message: reasonOr('records.exportFailed', answer.error, t), severity: 'error' })
    else if (answer.data) notify({ message: t('records.exportDone', { path: answer.data }), severity: 'success' })
  }
  return { isExporting: isBusy, start: () => void exclusively(start) }
}
