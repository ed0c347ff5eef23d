import { escapeHtml } from '../../../shared/escape-html.ts'
import { textLanguageOf } from '../../../shared/language/text-language.ts'
import { type MarkdownBlock, parseInlineRuns, parseMarkdownBlocks, taskMark } from './markdown.ts'

interface MeetingPdfPageInput {
  title: string
  /** A line under the title. */
  meta?: string
  markdown?: string | null
  /** Stands for a blank body. */
  emptyMessage?: string
}

/** The system chooses the letter forms by the page's language, where no font is named. */
const STYLE = `
body { margin: 40px; color: #222; font-family: system-ui, sans-serif; overflow-wrap: anywhere; }
body:lang(ko) { font-family: "Malgun Gothic", "Apple SD Gothic Neo", "Noto Sans CJK KR", "Noto Sans KR", system-ui, sans-serif; word-break: keep-all; }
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

/** A whole page, ready to be printed. */
export function renderMeetingPdfHtml({ title, meta, markdown, emptyMessage }: MeetingPdfPageInput): string {
  const body = [`<h1>${escapeHtml(title)}</h1>`]
  if (meta !== undefined) body.push(`<p class="meta">${escapeHtml(meta)}</p>`)
  if (markdown?.trim()) body.push(markdownToSimpleHtml(markdown))
  else if (emptyMessage !== undefined) body.push(`<p>${escapeHtml(emptyMessage)}</p>`)
  return `<!doctype html>
<html lang="${textLanguageOf(`${title}\n${markdown ?? ''}`)}">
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

function markdownToSimpleHtml(markdown: string): string {
  return renderBlocksToHtml(parseMarkdownBlocks(markdown))
}

function renderBlocksToHtml(blocks: readonly MarkdownBlock[]): string {
  return blocks
    .map(renderBlock)
    .join('\n')
    .replace(/<li>.*(?:\n<li>.*)*/g, '<ul>\n$&\n</ul>')
}

/** Each on one line. */
function renderBlock(block: MarkdownBlock): string {
  switch (block.kind) {
    case 'heading':
      return `<h${block.level}>${renderInline(block.text)}</h${block.level}>`
    case 'bullet':
      return `<li>${renderInline(block.text)}</li>`
    case 'checkbox':
      return `<li>${taskMark(block.checked)}${renderInline(block.text)}</li>`
    case 'paragraph':
      return `<p>${block.lines.map(renderInline).join('<br>')}</p>`
    case 'rule':
      return '<hr>'
    case 'table': {
      const head = block.header.length > 0 ? `<thead>${tableRow(block.header, 'th')}</thead>` : ''
      return `<table>${head}<tbody>${block.rows.map((row) => tableRow(row, 'td')).join('')}</tbody></table>`
    }
  }
}

function tableRow(cells: readonly string[], tag: 'th' | 'td'): string {
  return `<tr>${cells.map((cell) => `<${tag}>${renderInline(cell)}</${tag}>`).join('')}</tr>`
}

/** Nothing in the text becomes markup but what is bold. */
function renderInline(text: string): string {
  return parseInlineRuns(text)
    .map((run) => (run.bold ? `<strong>${escapeHtml(run.text)}</strong>` : escapeHtml(run.text)))
    .join('')
}
