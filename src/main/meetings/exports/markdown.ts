export type MarkdownBlock =
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'bullet'; text: string }
  | { kind: 'checkbox'; checked: boolean; text: string }
  | { kind: 'table'; header: string[]; rows: string[][] }
  | { kind: 'paragraph'; lines: string[] }
  | { kind: 'rule' }

interface InlineRun {
  text: string
  bold: boolean
}

const TABLE_OR_LINE = /(?:^[^\S\n]*\|.*\n?)+|^.*$/gm
const TABLE_SEPARATOR = /^\s*\|?(?:\s*:?-{2,}:?\s*\|)*\s*:?-{2,}:?\s*\|?\s*$/
const RULE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/
const HEADING = /^(#{1,6})\s+(.+?)\s*#*\s*$/
const CHECKBOX = /^\s*[-*+]\s+\[([ xX])\]\s+(.*)$/
const BULLET = /^\s*[-*+]\s+(.*)$/

/** What documents of meetings use. Everything else stays as it is written. */
export function parseMarkdownBlocks(markdown: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = []
  let paragraph: string[] = []
  for (const part of markdown.replace(/\r\n?/g, '\n').match(TABLE_OR_LINE) ?? []) {
    const text = part.trim()
    const block = text.startsWith('|') ? readTable(text.split('\n')) : readLine(part)
    if (block) blocks.push(block)
    if (block || !text) paragraph = []
    else if (paragraph.push(text) === 1) blocks.push({ kind: 'paragraph', lines: paragraph })
  }
  return blocks
}

function readLine(line: string): MarkdownBlock | undefined {
  if (RULE.test(line)) return { kind: 'rule' }
  const [, signs, heading] = HEADING.exec(line) ?? []
  if (signs && heading) return { kind: 'heading', level: Math.min(signs.length, 3), text: heading }
  const [, mark, task = ''] = CHECKBOX.exec(line) ?? []
  if (mark) return { kind: 'checkbox', checked: mark !== ' ', text: task.trim() }
  const [, item] = BULLET.exec(line) ?? []
  return item === undefined ? undefined : { kind: 'bullet', text: item.trim() }
}

function readTable(lines: readonly string[]): MarkdownBlock {
  const rows = lines.filter((line) => !TABLE_SEPARATOR.test(line)).map(splitTableRow)
  const hasHeader = TABLE_SEPARATOR.test(lines[1] ?? '')
  return { kind: 'table', header: hasHeader ? (rows.shift() ?? []) : [], rows }
}

function splitTableRow(line: string): string[] {
  const cells = line.trim().replace(/^\||\|$/g, '')
  return cells.split('|').map((cell) => cell.trim())
}

export function parseInlineRuns(text: string): InlineRun[] {
  const parts = text.split(/\*\*(.+?)\*\*/)
  return parts.map((part, index) => ({ text: part, bold: index % 2 === 1 })).filter((run) => run.text)
}

/** What stands before the text of a to-do. */
export const taskMark = (checked: boolean) => (checked ? '☑ ' : '☐ ')
