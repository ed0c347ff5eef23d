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

export function withoutChecklistLines(text: string): string {
  return text
    .split('\n')
    .filter((line) => !CHECKLIST_LINE.test(line))
    .join('\n')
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
