import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { eq } from 'drizzle-orm'
import { app } from 'electron'
import type { CaptionSessionSummary } from '../../../shared/captions/captions.ts'
import { causeOf, ErrorCode, errorFrom, VyraError } from '../../../shared/errors.ts'
import { answeredIn } from '../../../shared/language/answer-language.ts'
import { LLM_PROXY_CHAT_LIMITS } from '../../../shared/language/chat-request.ts'
import type { MeetingSummaryProgress, MeetingSummaryResult } from '../../../shared/meetings/summary.ts'
import { getDatabase } from '../../data/database.ts'
import { syncQueue } from '../../data/sync-queue.ts'
import { history } from '../../data/tables.ts'
import { safeSendToRenderer } from '../../ipc/broadcast.ts'
import { getHistoryService } from '../../records/history-service.ts'
import { configGet } from '../../settings/config-service.ts'
import { writeUserFileAtomically } from '../../system/atomic-file.ts'
import { getLogger } from '../../system/logger.ts'
import { askWhereToSave } from '../../windows/file-dialogs.ts'
import { getPopupTranslator } from '../../windows/popup-texts.ts'
import { createMeetingModel } from './meeting-llm.ts'
import { parseSummary, SUMMARY_PROMPT, toSafeFilenameSegment } from './summary-text.ts'
import { condenseTranscriptToBudget } from './transcript-condenser.ts'

const SHORTEST_TEXT = 50

const log = getLogger('MeetingSummaryService')

const model = createMeetingModel(log, 'Meeting summary LLM fallback')

/** Sums up what a record says, by itself for captions and on request for any record. */
class MeetingSummaryService extends EventEmitter<{ 'summary-ready': [MeetingSummaryResult] }> {
  async summarize(historyId: string): Promise<MeetingSummaryResult> {
    const entry = getHistoryService().getById(historyId)
    if (!entry) throw new VyraError(ErrorCode.HistoryNotFound, `History not found: ${historyId}`)
    if (!entry.originalText?.trim()) {
      throw new VyraError(ErrorCode.MeetingSummaryNoTranscript, 'No transcript text to summarize')
    }
    tellProgress({ historyId, status: 'generating' })
    try {
      const rawMarkdown = await writeSummary(historyId, entry.originalText)
      const result = { historyId, ...parseSummary(rawMarkdown), rawMarkdown, generatedAt: Date.now() }
      store(historyId, rawMarkdown)
      tellProgress({ historyId, status: 'done' })
      safeSendToRenderer('meetingSummary:summaryReady', result)
      this.emit('summary-ready', result)
      return result
    } catch (thrown) {
      tellProgress({ historyId, status: 'error' })
      if (thrown instanceof VyraError) throw thrown
      throw errorFrom(thrown, ErrorCode.MeetingSummaryGenerationFailed)
    }
  }

  getSummary(historyId: string): MeetingSummaryResult | null {
    const entry = getHistoryService().getById(historyId)
    if (!entry?.summaryText) return null
    const { summaryText, updatedAt } = entry
    return { historyId, ...parseSummary(summaryText), rawMarkdown: summaryText, generatedAt: updatedAt }
  }

  /** Answers the path of the written file. */
  async exportMarkdown(historyId: string): Promise<string> {
    const entry = getHistoryService().getById(historyId)
    if (!entry?.summaryText) throw new VyraError(ErrorCode.MeetingSummaryExportFailed, 'No summary to export')
    const date = new Date(entry.createdAt).toISOString().slice(0, 10)
    const path = await this.#askForPath(
      `vyra-summary-${toSafeFilenameSegment(entry.title, 'meeting-summary')}-${date}.md`,
    )
    const parts = [
      `# Meeting Summary — ${date}`,
      entry.summaryText,
      '---',
      '## Full Transcript',
      `${entry.originalText ?? ''}\n`,
    ]
    writeUserFileAtomically(path, parts.join('\n\n'))
    return path
  }

  /** Never fails its caller. */
  async onCaptionSessionSaved({ historyId, sessionId }: CaptionSessionSummary): Promise<void> {
    if (!historyId) {
      log.info(`Caption session was not saved to history, skipping summary: ${sessionId}`)
      return
    }
    try {
      const entry = getHistoryService().getById(historyId)
      if (!entry) {
        log.warn(`Caption session not found in history: ${historyId}`)
      } else if ((entry.originalText ?? '').trim().length < SHORTEST_TEXT) {
        log.info('Caption session too short for summary, skipping')
      } else {
        await this.summarize(historyId)
        log.info(`Auto-summary generated for caption session: ${historyId}`)
      }
    } catch (thrown) {
      log.warn('Auto-summary failed:', causeOf(thrown))
    }
  }

  dispose(): void {
    this.removeAllListeners()
  }

  async #askForPath(name: string): Promise<string> {
    const path = await askWhereToSave({
      title: getPopupTranslator()('memo.export'),
      defaultPath: join(app.getPath('documents'), name),
      filters: [{ name: 'Markdown', extensions: ['md'] }],
    })
    if (!path) throw new VyraError(ErrorCode.MeetingSummaryExportFailed, 'Export cancelled')
    return path
  }
}

let service: MeetingSummaryService | undefined

export function getMeetingSummaryService(): MeetingSummaryService {
  service ??= new MeetingSummaryService()
  return service
}

async function writeSummary(historyId: string, transcript: string): Promise<string> {
  const fitted = await condenseTranscriptToBudget(model, transcript, LLM_PROXY_CHAT_LIMITS.maxMessageChars)
  if (fitted.condensed) log.info(`Summary input condensed in ${fitted.rounds} round(s): ${historyId}`)
  const answer = await model.generate(fitted.text, {
    systemPrompt: answeredIn(configGet('language'), SUMMARY_PROMPT),
    temperature: 0.3,
  })
  return answer.text.trim()
}

function store(historyId: string, summaryText: string): void {
  const changed = getDatabase()
    .update(history)
    .set({ summaryText, updatedAt: Date.now() })
    .where(eq(history.id, historyId))
    .run()
  if (changed.changes === 0) return
  syncQueue.pushOne('history', historyId, ['summaryText'])
  safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
}

function tellProgress(progress: MeetingSummaryProgress): void {
  safeSendToRenderer('meetingSummary:progress', progress)
}
