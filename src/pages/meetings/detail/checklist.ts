import type { MeetingDocument } from '../../../shared/meetings/documents.ts'

export interface ActionItem {
  id: string
  /** Among all lines of the document, blank ones included. */
  lineIndex: number
  done: boolean
  text: string
}

const CHECKLIST_LINE = /^\s*[-*]\s*\[([ xX])\]\s*(.+)\r?$/

export function extractActionItems(text: string): ActionItem[] {
  return text.split('\n').flatMap((line, lineIndex) => {
    const [, mark, task = ''] = CHECKLIST_LINE.exec(line) ?? []
    if (mark === undefined) return []
    return { id: `todo-${lineIndex}`, lineIndex, done: mark !== ' ', text: task.trim() }
  })
}

/** The to-dos of a meeting are those of its first document. */
export function selectPrimaryActionItems(documents: readonly Pick<MeetingDocument, 'content'>[]): ActionItem[] {
  return extractActionItems(documents[0]?.content ?? '')
}

export function withoutChecklistLines(text: string): string {
  return text
    .split('\n')
    .filter((line) => !CHECKLIST_LINE.test(line))
    .join('\n')
}

/** What is read beside the to-dos, without headings that stand over nothing now. */
export function bodyBesideActionItems(text: string): string {
  const kept: string[] = []
  for (const line of withoutChecklistLines(text).split('\n').reverse()) {
    const level = headingLevel(line)
    const next = kept.findLast((below) => below.trim())
    const isOverNothing = next === undefined || (headingLevel(next) > 0 && headingLevel(next) <= level)
    if (level === 0 || !isOverNothing) kept.push(line)
  }
  return kept.reverse().join('\n')
}

function headingLevel(line = ''): number {
  return /^#{1,6}(?=\s)/.exec(line)?.[0].length ?? 0
}

/** Changes nothing but the mark; null where there is nothing to change. */
export function toggleActionItem(text: string, lineIndex: number, done: boolean): string | null {
  const lines = text.split('\n')
  const line = lines[lineIndex]
  const mark = line !== undefined && CHECKLIST_LINE.exec(line)?.[1]
  if (!line || !mark || (mark !== ' ') === done) return null
  return lines.with(lineIndex, line.replace(/\[[ xX]\]/, done ? '[x]' : '[ ]')).join('\n')
}

export function formatActionItemsForCopy(items: readonly ActionItem[]): string {
  return items.map(({ done, text }) => `- [${done ? 'x' : ' '}] ${text}`).join('\n')
}
