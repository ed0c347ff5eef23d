import { acceptPolished } from '../language/model-answers.ts'
import type { HistoryEntry } from '../records/types.ts'

/**
 * Whether a command or a translation made the record's text. All that was dictated is stored as "dictation", but what
 * they make is no longer what was said.
 */
export function isCommandResult({
  mode,
  originalText,
  polishedText,
}: Pick<HistoryEntry, 'mode' | 'originalText' | 'polishedText'>): boolean {
  if (mode === 'command' || mode === 'translate') return true
  return mode === 'dictation' && Boolean(polishedText) && acceptPolished(originalText, polishedText ?? '') === null
}
