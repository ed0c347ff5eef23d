import { isRecord } from '../is-record.ts'
import type { Translate } from '../texts/text-key.ts'

export interface MeetingMinutes {
  summary: string
  decisions: string[]
  actionItems: { task: string; assignee?: string; deadline?: string }[]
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

export function minutesToMarkdown({ summary, decisions, actionItems }: MeetingMinutes, t: Translate): string {
  const tasks = actionItems.map(({ task, assignee, deadline }) => {
    const details = [assignee, deadline].filter((part) => part?.trim())
    return `- [ ] ${task}${details.length > 0 ? ` (${details.join(', ')})` : ''}`
  })
  const section = (title: string, lines: string[]) => (lines.length > 0 ? [`## ${title}`, ...lines].join('\n') : '')
  return [
    summary.trim(),
    section(
      t('meetings.summary.decisions'),
      decisions.map((decision) => `- ${decision}`),
    ),
    section(t('meetings.summary.actionItems'), tasks),
  ]
    .filter(Boolean)
    .join('\n\n')
}
