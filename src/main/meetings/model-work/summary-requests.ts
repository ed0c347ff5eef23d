import { ErrorCode } from '../../../shared/errors.ts'
import { handle } from '../../ipc/handle.ts'
import { loggedBy } from '../../system/logged-failures.ts'
import { getLogger } from '../../system/logger.ts'
import { getMeetingSummaryService } from './meeting-summary-service.ts'

const logged = loggedBy(getLogger('meeting-summary-handlers'))

export function registerMeetingSummaryHandlers(): void {
  const code = ErrorCode.MeetingSummaryGenerationFailed
  handle(
    'meetingSummary:summarize',
    ({ historyId }) => logged('Meeting summary failed:', () => getMeetingSummaryService().summarize(historyId)),
    { code },
  )
  handle('meetingSummary:getSummary', ({ historyId }) => getMeetingSummaryService().getSummary(historyId), { code })
  handle(
    'meetingSummary:exportMarkdown',
    ({ historyId }) =>
      logged('Meeting summary export failed:', () => getMeetingSummaryService().exportMarkdown(historyId)),
    { code: ErrorCode.MeetingSummaryExportFailed },
  )
}
