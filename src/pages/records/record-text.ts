import { cutText } from '../../shared/cut-text.ts'
import { dictationErrorText } from '../../shared/errors/dictation-error.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { HistoryEntry } from '../../shared/records/types.ts'
import { joinSentences } from '../../shared/texts/join-sentences.ts'
import type { I18n } from '../texts/i18n.tsx'

const filled = (text: string | null | undefined): text is string => Boolean(text?.trim())

/** What the record is about to its owner: the rewritten text where there is one. */
export function recordPrimaryText({ polishedText, originalText }: HistoryEntry): string {
  return filled(polishedText) ? polishedText : originalText
}

/** The words as recognised, only where they differ from what is shown. */
export function recordOriginalText({ polishedText, originalText }: HistoryEntry): string | null {
  return filled(polishedText) && polishedText !== originalText ? originalText : null
}

/** What went wrong, and whether the words can still be heard; nothing for a record that succeeded. */
export function recordFailure({ status, errorCode, audioLocalPath }: HistoryEntry, t: I18n['t']): string | null {
  if (status !== 'error') return null
  // Who cancels a dictation gets no record: the program ended in the middle of this one, or its account changed.
  const isInterrupted = Number(errorCode) === ErrorCode.STTTranscriptionCancelled
  const reason = isInterrupted
    ? t('records.interrupted')
    : errorCode && dictationErrorText({ code: Number(errorCode) }, t)
  return joinSentences(reason, audioLocalPath && t('records.recordingKept')) || t('zared.error.transcription')
}

/** More than a row can show. A lecture may be a single line, and takes long to lay out and to be read aloud. */
const PREVIEW_LENGTH = 300

export function recordPreview(entry: HistoryEntry): { title: string; snippet: string | null } {
  const body = firstLine(recordPrimaryText(entry))
  const title = cutText(entry.title?.trim() ?? '', PREVIEW_LENGTH)
  if (!title) return { title: body, snippet: null }
  return { title, snippet: body && body !== title ? body : null }
}

function firstLine(text: string): string {
  const line = /\S.*/.exec(text)?.[0] ?? ''
  return cutText(line.trim(), PREVIEW_LENGTH)
}
