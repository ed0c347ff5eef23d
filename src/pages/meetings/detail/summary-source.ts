import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import { type MeetingMinutes, minutesToMarkdown } from '../../../shared/meetings/minutes.ts'
import type { Translate } from '../../../shared/texts/text-key.ts'

export type SummarySource =
  | { kind: 'document'; document: MeetingDocument }
  | { kind: 'markdown'; markdown: string }
  | { kind: 'minutes'; minutes: MeetingMinutes }
  | { kind: 'none' }

export function selectSummarySource(
  documents: readonly MeetingDocument[],
  markdown: string | null,
  minutes: MeetingMinutes | null,
): SummarySource {
  const [document] = documents
  if (document) return { kind: 'document', document }
  if (markdown?.trim()) return { kind: 'markdown', markdown }
  const hasMinutes = minutes && (minutes.summary.trim() || minutes.decisions.length || minutes.actionItems.length)
  return hasMinutes ? { kind: 'minutes', minutes } : { kind: 'none' }
}

export function summaryCopyText(source: SummarySource, t: Translate): string {
  if (source.kind === 'document') return source.document.content.trim()
  if (source.kind === 'markdown') return source.markdown.trim()
  return source.kind === 'minutes' ? minutesToMarkdown(source.minutes, t) : ''
}
