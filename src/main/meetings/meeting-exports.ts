import { dialog, type SaveDialogOptions } from 'electron'
import { ErrorCode, VyraError } from '../../shared/errors.ts'
import {
  MEETING_DOCUMENT_FORMATS,
  type MeetingDocument,
  type MeetingDocumentFormat,
} from '../../shared/meetings/documents.ts'
import { writeUserFileAtomically } from '../system/atomic-file.ts'
import { getLogger } from '../system/logger.ts'
import { askWhereToSave } from '../windows/file-dialogs.ts'
import {
  buildExportMarkdown,
  durationInMinutes,
  formatDateFile,
  formatDateRange,
  NO_MINUTES,
  titleForFile,
  UNTITLED_MEETING,
} from './export-texts.ts'
import { markdownToDocx } from './markdown-to-docx.ts'
import { renderMeetingPdfHtml } from './markdown-to-html.ts'
import { getDocument, getSession, meetingOrThrow } from './meeting-records.ts'
import { printToPdf } from './print-to-pdf.ts'

const FILTERS: Record<MeetingDocumentFormat, { name: string; extensions: string[] }> = {
  md: { name: 'Markdown', extensions: ['md'] },
  txt: { name: 'Text', extensions: ['txt'] },
  docx: { name: 'Word Document', extensions: ['docx'] },
  pdf: { name: 'PDF', extensions: ['pdf'] },
}

const log = getLogger('MeetingModeService')

let isDocumentDialogOpen = false

/** Every export answers the path that it wrote, or an empty text when the user chose none. */
export async function exportPdf(meetingId: string): Promise<string> {
  const { title, startedAt, endedAt, durationMs, minutesMarkdown } = getSession(meetingId)
  const path = await askForPath({
    title: 'PDF로 내보내기',
    defaultPath: `회의록_${formatDateFile(startedAt)}.pdf`,
    filters: [FILTERS.pdf],
  })
  if (!path) return ''
  const page = renderMeetingPdfHtml({
    title: title ?? UNTITLED_MEETING,
    meta: `일시: ${formatDateRange(startedAt, endedAt)} | 소요: ${durationInMinutes(durationMs)}분`,
    markdown: minutesMarkdown,
    emptyMessage: NO_MINUTES,
  })
  writeUserFileAtomically(path, await printToPdf(page))
  log.info(`PDF 내보내기 완료: ${path}`)
  return path
}

export async function exportMarkdown(meetingId: string): Promise<string> {
  const meeting = getSession(meetingId)
  const path = await askForPath({
    title: '마크다운으로 내보내기',
    defaultPath: `회의록_${formatDateFile(meeting.startedAt)}.md`,
    filters: [FILTERS.md],
  })
  if (!path) return ''
  writeUserFileAtomically(path, buildExportMarkdown(meeting))
  log.info(`마크다운 내보내기 완료: ${path}`)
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
  writeUserFileAtomically(path, await renderDocument(document, format))
  log.info(`문서 내보내기 완료: format=${format}, path=${path}`)
  return path
}

export async function exportTranscript(meetingId: string, targetPath?: string): Promise<string> {
  const { title, startedAt, editedTranscript, rawTranscript } = meetingOrThrow(meetingId)
  const path =
    targetPath ||
    (await askForPath({
      title: '전사 내보내기',
      defaultPath: `전사_${titleForFile(title ?? '무제_회의')}_${formatDateFile(startedAt)}.txt`,
      filters: [FILTERS.txt],
    }))
  if (!path) return ''
  writeUserFileAtomically(path, editedTranscript ?? rawTranscript ?? '')
  log.info(`전사 내보내기 완료: path=${path}`)
  return path
}

async function renderDocument({ title, content }: MeetingDocument, format: MeetingDocumentFormat) {
  if (format === 'docx') return markdownToDocx(content, title)
  if (format === 'pdf') return printToPdf(renderMeetingPdfHtml({ title, markdown: content }))
  return content
}

async function askForDocumentPath({ title, createdAt }: MeetingDocument, format: MeetingDocumentFormat) {
  if (isDocumentDialogOpen) return ''
  isDocumentDialogOpen = true
  try {
    const path = await askWhereToSave({
      title: '문서 내보내기',
      defaultPath: `${titleForFile(title)}_${formatDateFile(createdAt)}.${format}`,
      filters: [FILTERS[format]],
    })
    return path ?? ''
  } finally {
    isDocumentDialogOpen = false
  }
}

async function askForPath(options: SaveDialogOptions): Promise<string> {
  const { canceled, filePath } = await dialog.showSaveDialog(options)
  return canceled ? '' : filePath
}
