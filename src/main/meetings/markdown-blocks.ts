/** The little Markdown that meeting documents use; anything else stays literal text. */
export type MarkdownBlock =
  | { kind: 'heading'; level: 1 | 2 | 3; text: string }
  | { kind: 'bullet'; text: string }
  | { kind: 'checkbox'; checked: boolean; text: string }
  | { kind: 'table'; header: string[]; rows: string[][] }
  | { kind: 'paragraph'; lines: string[] }
  | { kind: 'rule' }

interface InlineRun {
  text: string
  bold: boolean
}

const RULE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/
const HEADING = /^(#{1,6})\s+(\S.*)$/
const CHECKBOX = /^\s*[-*+]\s+\[([ xX])\]\s+(.*)$/
const BULLET = /^\s*[-*+]\s+(.*)$/
const TABLE_SEPARATOR = /^\s*\|?\s*:?-{2,}:?\s*(?:\|\s*:?-{2,}:?\s*)*\|?\s*$/

export function parseMarkdownBlocks(markdown: string | null | undefined): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = []
  const lines = (markdown ?? '').split(/\r\n|\r|\n/)
  let paragraph: string[] = []
  const closeParagraph = () => {
    if (paragraph.length > 0) blocks.push({ kind: 'paragraph', lines: paragraph })
    paragraph = []
  }
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? ''
    if (isTableLine(line)) {
      const start = index
      while (isTableLine(lines[index + 1])) index++
      closeParagraph()
      blocks.push(readTable(lines.slice(start, index + 1)))
      continue
    }
    const block = readLine(line)
    if (block || !line.trim()) closeParagraph()
    if (block) blocks.push(block)
    else if (line.trim()) paragraph.push(line.trim())
  }
  closeParagraph()
  return blocks
}

/** A "|" within a cell always splits it. */
function splitTableRow(line: string): string[] {
  return line
    .trim()
    .replace(/^\|/, '')
    .replace(/\|$/, '')
    .split('|')
    .map((cell) => cell.trim())
}

export function parseInlineRuns(text: string): InlineRun[] {
  return text
    .split(/\*\*(.+?)\*\*/)
    .map((run, index) => ({ text: run, bold: index % 2 === 1 }))
    .filter((run) => run.text)
}

function isTableLine(line: string | undefined): boolean {
  return line?.trimStart().startsWith('|') ?? false
}

function readTable(lines: readonly string[]): MarkdownBlock {
  const rows = lines.filter((line) => !TABLE_SEPARATOR.test(line)).map(splitTableRow)
  const hasHeader = lines[1] !== undefined && TABLE_SEPARATOR.test(lines[1])
  return { kind: 'table', header: hasHeader ? (rows.shift() ?? []) : [], rows }
}

function readLine(line: string): MarkdownBlock | undefined {
  if (RULE.test(line)) return { kind: 'rule' }
  const heading = HEADING.exec(line)
  if (heading) {
    const [, marks = '', text = ''] = heading
    return { kind: 'heading', level: Math.min(marks.length, 3) as 1 | 2 | 3, text: withoutClosingMarks(text) }
  }
  const checkbox = CHECKBOX.exec(line)
  if (checkbox) return { kind: 'checkbox', checked: checkbox[1] !== ' ', text: checkbox[2]?.trim() ?? '' }
  const bullet = BULLET.exec(line)
  return bullet ? { kind: 'bullet', text: bullet[1]?.trim() ?? '' } : undefined
}

function withoutClosingMarks(heading: string): string {
  return heading.charAt(0) + heading.slice(1).trimEnd().replace(/#+$/, '').trimEnd()
}
