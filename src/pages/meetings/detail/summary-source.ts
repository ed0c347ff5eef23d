import { isRecord } from '../../../shared/is-record.ts'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'

export interface MeetingMinutes {
  summary: string
  decisions: string[]
  actionItems: { task: string; assignee?: string; deadline?: string }[]
}

export type SummarySource =
  | { kind: 'document'; document: MeetingDocument }
  | { kind: 'markdown'; markdown: string }
  | { kind: 'minutes'; minutes: MeetingMinutes }
  | { kind: 'none' }

interface SectionTitles {
  decisions: string
  actionItems: string
}

/** Minutes come from other devices too, in whatever state they stored them. */
export function readMinutes(value: unknown): MeetingMinutes | null {
  if (!isRecord(value)) return null
  const text = (part: unknown) => (typeof part === 'string' ? part : '')
  const list = (part: unknown): unknown[] => (Array.isArray(part) ? part : [])
  return {
    summary: text(value.summary),
    decisions: list(value.decisions).map(text).filter(Boolean),
    actionItems: list(value.actionItems)
      .filter(isRecord)
      .map(({ task, assignee, deadline }) => ({
        task: text(task),
        assignee: text(assignee),
        deadline: text(deadline),
      })),
  }
}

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

export function minutesToMarkdown({ summary, decisions, actionItems }: MeetingMinutes, titles: SectionTitles): string {
  const tasks = actionItems.map(({ task, assignee, deadline }) => {
    const details = [assignee, deadline].filter((part) => part?.trim())
    return `- [ ] ${task}${details.length > 0 ? ` (${details.join(', ')})` : ''}`
  })
  const section = (title: string, lines: string[]) => (lines.length > 0 ? [`## ${title}`, ...lines].join('\n') : '')
  return [
    summary.trim(),
    section(
      titles.decisions,
      decisions.map((decision) => `- ${decision}`),
    ),
    section(titles.actionItems, tasks),
  ]
    .filter(Boolean)
    .join('\n\n')
}

export function summaryCopyText(source: SummarySource, titles: SectionTitles): string {
  if (source.kind === 'document') return source.document.content.trim()
  if (source.kind === 'markdown') return source.markdown.trim()
  return source.kind === 'minutes' ? minutesToMarkdown(source.minutes, titles) : ''
}
