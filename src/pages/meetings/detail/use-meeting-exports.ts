import { errorText } from '../../../shared/errors/explain-error.ts'
import type { IPCResult } from '../../../shared/errors.ts'
import { MEETING_DOCUMENT_FORMATS, type MeetingDocumentFormat } from '../../../shared/meetings/documents.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { useNotify } from '../../ui/notices.tsx'
import { useExclusive } from '../../ui/use-exclusive.ts'
import type { ExportMenuGroup } from './export-menu.tsx'
import type { SummarySource } from './summary-source.ts'

interface MeetingExports {
  sessionId: string
  source: SummarySource
  hasTranscript: boolean
  /** Saves what was typed a moment ago: the main process writes what it has stored. */
  flush: (documentId: string) => Promise<void>
}

/** Writes what the meeting holds to files, one at a time. The main process asks where to. */
export function useMeetingExports({ sessionId, source, hasTranscript, flush }: MeetingExports) {
  const { t } = useI18n()
  const notify = useNotify()
  const { exclusively } = useExclusive()
  const { meetingMode } = desktopApi

  const runExport = (request: () => Promise<IPCResult<string>>) =>
    void exclusively(async () => {
      const answer = await answerOf(request())
      if (!answer.success) {
        notify({ message: t('meetings.export.failed', { message: errorText(answer.error, t) }), severity: 'error' })
      } else if (answer.data) {
        notify({ message: t('meetings.export.done', { path: answer.data }), severity: 'success' })
      }
    })

  const exportDocument = (documentId: string, format: MeetingDocumentFormat) =>
    runExport(async () => {
      await flush(documentId)
      return meetingMode.exportDocument({ documentId, format })
    })

  const summaryExport = (format: MeetingDocumentFormat): (() => void) | null => {
    if (source.kind === 'none') return null
    if (source.kind === 'document') return () => exportDocument(source.document.id, format)
    if (format === 'md') return () => runExport(() => meetingMode.exportMarkdown({ sessionId }))
    return format === 'pdf' ? () => runExport(() => meetingMode.exportPdf({ sessionId })) : null
  }

  const groups: ExportMenuGroup[] = [
    {
      key: 'summary',
      label: t('meetings.export.summaryGroup'),
      ...(source.kind === 'none' && { hint: t('meetings.export.noSummary') }),
      entries: MEETING_DOCUMENT_FORMATS.map((format) => {
        const run = summaryExport(format)
        return {
          key: format,
          label: t(`meetings.format.${format}`),
          disabled: run === null,
          run: run ?? (() => undefined),
        }
      }),
    },
    {
      key: 'transcript',
      label: t('meetings.export.transcriptGroup'),
      entries: [
        {
          key: 'txt',
          label: t('meetings.format.txt'),
          disabled: !hasTranscript,
          run: () => runExport(() => meetingMode.exportTranscript({ sessionId })),
        },
      ],
    },
  ]

  const copy = async (text: string, successKey: TextKey) => {
    const isCopied = await navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    )
    notify(
      isCopied
        ? { message: t(successKey), severity: 'success' }
        : { message: t('meetings.detail.copyFailed'), severity: 'error' },
    )
  }
  return { groups, exportDocument, copy: (text: string, successKey: TextKey) => void copy(text, successKey) }
}
