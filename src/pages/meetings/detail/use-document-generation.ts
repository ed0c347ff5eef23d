import { errorText } from '../../../shared/errors/explain-error.ts'
import type { DocumentRequest, MeetingDocument } from '../../../shared/meetings/documents.ts'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { useNotify } from '../../ui/notices.tsx'
import { useLastingWork } from '../../ui/use-lasting-work.ts'

/** Has one document written at a time. A failure is told; a document is handed on. */
export function useDocumentGeneration(name: string, onDocument: (document: MeetingDocument) => void) {
  const { t } = useI18n()
  const notify = useNotify()
  const { isBusy, exclusively } = useLastingWork(name)
  const generate = (request: DocumentRequest, onDone?: (document: MeetingDocument) => void) =>
    void exclusively(async () => {
      const answer = await answerOf(desktopApi.meetingMode.generateDocument(request))
      if (answer.success) {
        onDocument(answer.data)
        onDone?.(answer.data)
      } else {
        notify({
          message: t('meetings.summary.generateFailed', { message: errorText(answer.error, t) }),
          severity: 'error',
        })
      }
    })
  return { isGenerating: isBusy, generate }
}
