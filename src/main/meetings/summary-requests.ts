import { causeOf, ErrorCode } from '../../shared/errors.ts'
import { handle } from '../ipc/handle.ts'
import { getLogger } from '../system/logger.ts'
import { getMeetingSummaryService } from './meeting-summary-service.ts'

const log = getLogger('meeting-summary-handlers')

export function registerMeetingSummaryHandlers(): void {
  const code = ErrorCode.MeetingSummaryGenerationFailed
  handle(
    'meetingSummary:summarize',
    ({ historyId }) => logged('Meeting summary failed:', getMeetingSummaryService().summarize(historyId)),
    { code },
  )
  handle('meetingSummary:getSummary', ({ historyId }) => getMeetingSummaryService().getSummary(historyId), { code })
  handle(
    'meetingSummary:exportMarkdown',
    ({ historyId }) => logged('Meeting summary export failed:', getMeetingSummaryService().exportMarkdown(historyId)),
    { code: ErrorCode.MeetingSummaryExportFailed },
  )
}

async function logged<Answer>(failure: string, work: Promise<Answer>): Promise<Answer> {
  try {
    return await work
  } catch (thrown) {
    log.error(failure, causeOf(thrown))
    throw thrown
  }
}
