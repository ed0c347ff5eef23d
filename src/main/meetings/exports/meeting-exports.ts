import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import {
  MEETING_DOCUMENT_FORMATS,
  type MeetingDocument,
  type MeetingDocumentFormat,
} from '../../../shared/meetings/documents.ts'
import { withShownSpeakers } from '../../../shared/meetings/transcript-lines.ts'
import type { TextKey } from '../../../shared/texts/text-key.ts'
import { writeUserFileAtomically } from '../../system/atomic-file.ts'
import { getLogger } from '../../system/logger.ts'
import { askWhereToSave } from '../../windows/file-dialogs.ts'
import { getPopupTranslator } from '../../windows/popup-texts.ts'
import { getDocument, getSession, meetingOrThrow } from '../meeting-records.ts'
import {
  buildExportMarkdown,
  durationInMinutes,
  formatDateFile,
  formatDateRange,
  minutesOf,
  titleForFile,
} from './export-texts.ts'
import { markdownToDocx } from './markdown-to-docx.ts'
import { renderMeetingPdfHtml } from './markdown-to-html.ts'
import { printToPdf } from './print-to-pdf.ts'

interface Format {
  /** In the dialog that asks for the file; a name of its own is the same in every language. */
  name: TextKey | { own: string }
  write(document: MeetingDocument): string | Uint8Array | Promise<Uint8Array>
}

const FORMATS: Record<MeetingDocumentFormat, Format> = {
  md: { name: { own: 'Markdown' }, write: ({ content }) => content },
  txt: { name: 'dialog.filter.text', write: ({ content }) => content },
  pdf: {
    name: { own: 'PDF' },
    write: ({ title, content }) => printToPdf(renderMeetingPdfHtml({ title, markdown: content })),
  },
  docx: { name: 'dialog.filter.word', write: ({ title, content }) => markdownToDocx(content, title) },
}

function filterOf(format: MeetingDocumentFormat) {
  const { name } = FORMATS[format]
  return { name: typeof name === 'string' ? getPopupTranslator()(name) : name.own, extensions: [format] }
}

const log = getLogger('MeetingModeService')

/** Every export answers the path that it wrote, or an empty text when the user chose none. */
export async function exportPdf(meetingId: string): Promise<string> {
  const meeting = getSession(meetingId)
  const { title, startedAt, endedAt, durationMs } = meeting
  const t = getPopupTranslator()
  const path = await askWhereToSave({
    title: t('meetings.file.savePdf'),
    defaultPath: `${t('meetings.file.minutes')}_${formatDateFile(startedAt)}.pdf`,
    filters: [filterOf('pdf')],
  })
  if (!path) return ''
  const page = renderMeetingPdfHtml({
    title: title ?? t('meeting.untitled'),
    meta: [
      t('common.labelled', { label: t('meetings.file.date'), value: formatDateRange(startedAt, endedAt) }),
      t('common.labelled', {
        label: t('meetings.file.length'),
        value: t('meetings.file.minutesLong', { count: durationInMinutes(durationMs) }),
      }),
    ].join(' | '),
    markdown: minutesOf(meeting, t),
    emptyMessage: t('meetings.file.noMinutes'),
  })
  writeUserFileAtomically(path, await printToPdf(page))
  log.info(`PDF 내보내기 완료: ${meetingId}`)
  return path
}

export async function exportMarkdown(meetingId: string): Promise<string> {
  const meeting = getSession(meetingId)
  const t = getPopupTranslator()
  const path = await askWhereToSave({
    title: t('meetings.file.saveMarkdown'),
    defaultPath: `${t('meetings.file.minutes')}_${formatDateFile(meeting.startedAt)}.md`,
    filters: [filterOf('md')],
  })
  if (!path) return ''
  writeUserFileAtomically(path, buildExportMarkdown(meeting, t))
  log.info(`마크다운 내보내기 완료: ${meetingId}`)
  return path
}

export async function exportDocument(
  documentId: string,
  format: MeetingDocumentFormat,
  targetPath?: string,
): Promise<string> {
  if (!MEETING_DOCUMENT_FORMATS.includes(format)) {
    throw new VyraError(ErrorCode.MeetingDocExportFailed, `Unknown document format: ${format}`)
  }
  const document = getDocument(documentId)
  const path = targetPath || (await askForDocumentPath(document, format))
  if (!path) return ''
  writeUserFileAtomically(path, await FORMATS[format].write(document))
  log.info(`문서 내보내기 완료: format=${format}, ${documentId}`)
  return path
}

export async function exportTranscript(meetingId: string, targetPath?: string): Promise<string> {
  const { title, startedAt, editedTranscript, rawTranscript } = meetingOrThrow(meetingId)
  const t = getPopupTranslator()
  const path =
    targetPath ||
    (await askWhereToSave({
      title: t('meetings.file.saveTranscript'),
      defaultPath: `${t('meetings.file.transcript')}_${titleForFile(title ?? t('meeting.untitled').replaceAll(' ', '_'))}_${formatDateFile(startedAt)}.txt`,
      filters: [filterOf('txt')],
    }))
  if (!path) return ''
  writeUserFileAtomically(path, withShownSpeakers(editedTranscript ?? rawTranscript ?? '', t))
  log.info(`전사 내보내기 완료: ${meetingId}`)
  return path
}

function askForDocumentPath({ title, createdAt }: MeetingDocument, format: MeetingDocumentFormat) {
  return askWhereToSave({
    title: getPopupTranslator()('meetings.file.saveDocument'),
    defaultPath: `${titleForFile(title)}_${formatDateFile(createdAt)}.${format}`,
    filters: [filterOf(format)],
  })
}
