import type { HistoryEntry } from '../records/types.ts'
import { acceptPolished } from './polished-text.ts'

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
