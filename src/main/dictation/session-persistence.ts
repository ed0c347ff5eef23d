import { rm } from 'node:fs/promises'
import { setImmediate as immediately } from 'node:timers/promises'
import { app } from 'electron'
import type { ZaredSession } from '../../shared/dictation/session.ts'
import { ErrorCode, type VyraError, wrapError } from '../../shared/errors.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { countLexicalWords } from '../../shared/typing/text/lexical-words.ts'
import { getDatabase } from '../data/database.ts'
import { isZaredSessionClaimed, routeCompletedZaredText } from '../dictation-templates/voice-text-routing.ts'
import { safeSendToRenderer } from '../ipc/broadcast.ts'
import { recordNowOrLater } from '../records/held-records.ts'
import { getHistoryService } from '../records/history-service.ts'
import { getLogger } from '../system/logger.ts'
import type { FailedDictation } from './dictation-ports.ts'
import { forgetRecording } from './interrupted-dictations.ts'
import { isPasswordFocused } from './text-around-caret.ts'
import type { ZaredEvents } from './zared-events.ts'

const log = getLogger('zared-persist')

async function persistCompletedZaredSession(
  session: ZaredSession,
  finalText: string,
  audioPath: string | null,
): Promise<HistoryEntry> {
  const originalText = session.transcription || finalText
  return keep(session, { status: 'completed', originalText, wordCount: countLexicalWords(finalText), audioPath })
}

/**
 * Offers the text to those who wait for one, then writes the record, unless it is a password; a failure is reported,
 * never thrown.
 */
export async function persistCompletedZaredSessionSafe(
  report: (error: VyraError, session: ZaredSession) => void,
  { session, finalText, audioPath, willInsert }: ZaredEvents['session-completed'][0],
): Promise<HistoryEntry | null> {
  try {
    routeCompletedZaredText(session.id, finalText)
    const isSecret = willInsert && !isZaredSessionClaimed(session.id) && isPasswordFocused()
    // Its insertion begins first, and has to wait for a while in which there is time for this.
    await immediately()
    if (await isSecret) {
      await forgetSound(session.id, audioPath)
      return null
    }
    return await persistCompletedZaredSession(session, finalText, audioPath)
  } catch (thrown) {
    const error = wrapError(thrown, ErrorCode.DBWriteFailed, 'Failed to save history')
    log.error(`${error.message} [${error.code}]`)
    report(error, session)
    return null
  }
}

/** What was said stays in the records although no text came of it, unless it was for a password field. */
export async function keepFailedDictation({ session, errorCode, audioPath }: FailedDictation): Promise<void> {
  if (!session.transcription && !audioPath) return
  if (await isPasswordFocused()) return forgetSound(session.id, audioPath)
  const originalText = session.transcription
  const wordCount = countLexicalWords(originalText)
  keep(session, { status: 'error', errorCode: String(errorCode), originalText, wordCount, audioPath })
  safeSendToRenderer('app:dataChanged', { type: 'session-completed' })
}

async function forgetSound(sessionId: string, audioPath: string | null): Promise<void> {
  if (audioPath) await rm(audioPath, { force: true })
  forgetRecording(sessionId)
}

interface Outcome {
  status: 'completed' | 'error'
  errorCode?: string
  originalText: string
  wordCount: number
  audioPath: string | null
}

function keep(session: ZaredSession, { audioPath, ...outcome }: Outcome): HistoryEntry {
  const record = (createdAt: number) => {
    forgetRecording(session.id)
    return getHistoryService().create({
      ...outcome,
      polishedText: session.processedText,
      mode: 'dictation',
      duration: session.audioBufferDurationMs / 1000,
      audioLocalPath: audioPath,
      appVersion: app.getVersion() || '1.0.0',
      createdAt,
    })
  }
  return recordNowOrLater(session.id, (now) => getDatabase().transaction(() => record(now)))
}
