import { escapeHtml } from '../../shared/escape-html.ts'
import { type MarkdownBlock, parseInlineRuns, parseMarkdownBlocks } from './markdown-blocks.ts'

interface MeetingPdfPageInput {
  title: string
  /** A line under the title. */
  meta?: string
  markdown?: string | null
  /** Stands for a blank body. */
  emptyMessage?: string
  lang?: string
}

const STYLE = `
body { margin: 40px; color: #222; font-family: "Malgun Gothic", "Apple SD Gothic Neo", "Noto Sans CJK KR", "Noto Sans KR", system-ui, sans-serif; word-break: keep-all; overflow-wrap: anywhere; }
h1 { padding-bottom: 8px; border-bottom: 2px solid #4a6cf7; font-size: 22px; }
h2 { margin-top: 24px; color: #444; font-size: 16px; }
h3 { margin-top: 16px; color: #444; font-size: 14px; }
p { line-height: 1.6; }
.meta { color: #888; font-size: 12px; }
li { margin: 4px 0; line-height: 1.5; }
table { width: 100%; border-collapse: collapse; margin: 12px 0; }
th, td { overflow-wrap: break-word; padding: 6px 8px; border: 1px solid #ccc; font-size: 13px; text-align: left; }
th { background: #f2f3f5; font-weight: bold; }
hr { height: 0; border: 0; border-top: 1px solid #ddd; }
`

function renderInline(text: string): string {
  return parseInlineRuns(text)
    .map((run) => (run.bold ? `<strong>${escapeHtml(run.text)}</strong>` : escapeHtml(run.text)))
    .join('')
}

function renderBlocksToHtml(blocks: readonly MarkdownBlock[]): string {
  const elements: string[] = []
  let isListOpen = false
  const setList = (isOpen: boolean) => {
    if (isOpen !== isListOpen) elements.push(isOpen ? '<ul>' : '</ul>')
    isListOpen = isOpen
  }
  for (const block of blocks) {
    setList(block.kind === 'bullet' || block.kind === 'checkbox')
    elements.push(renderBlock(block))
  }
  setList(false)
  return elements.join('\n')
}

export function markdownToSimpleHtml(markdown: string | null | undefined): string {
  return renderBlocksToHtml(parseMarkdownBlocks(markdown))
}

/** A whole page, ready to be printed. */
export function renderMeetingPdfHtml({
  title,
  meta,
  markdown,
  emptyMessage,
  lang = 'ko',
}: MeetingPdfPageInput): string {
  const body = [`<h1>${escapeHtml(title)}</h1>`]
  if (meta !== undefined) body.push(`<p class="meta">${escapeHtml(meta)}</p>`)
  if (markdown?.trim()) body.push(markdownToSimpleHtml(markdown))
  else if (emptyMessage !== undefined) body.push(`<p>${escapeHtml(emptyMessage)}</p>`)
  return `<!doctype html>
<html lang="${escapeHtml(lang)}">
<head>
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>
${body.join('\n')}
</body>
</html>`
}

function renderBlock(block: MarkdownBlock): string {
  switch (block.kind) {
    case 'heading':
      return `<h${block.level}>${renderInline(block.text)}</h${block.level}>`
    case 'bullet':
      return `<li>${renderInline(block.text)}</li>`
    case 'checkbox':
      return `<li>${block.checked ? '☑' : '☐'} ${renderInline(block.text)}</li>`
    case 'paragraph':
      return `<p>${block.lines.map(renderInline).join('<br>')}</p>`
    case 'rule':
      return '<hr>'
    case 'table':
      return renderTable(block.header, block.rows)
  }
}

function renderTable(header: readonly string[], rows: readonly string[][]): string {
  const row = (cells: readonly string[], tag: 'th' | 'td') =>
    `<tr>${cells.map((cell) => `<${tag}>${renderInline(cell)}</${tag}>`).join('')}</tr>`
  const head = header.length > 0 ? `<thead>${row(header, 'th')}</thead>` : ''
  return `<table>${head}<tbody>${rows.map((cells) => row(cells, 'td')).join('')}</tbody></table>`
}
