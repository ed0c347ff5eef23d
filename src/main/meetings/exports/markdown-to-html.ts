import type { ListItem, PhrasingContent, RootContent } from 'mdast'
import { escapeHtml } from '../../../shared/escape-html.ts'
import { textLanguageOf } from '../../../shared/language/text-language.ts'
import { isAllowedExternalUrl } from '../../../shared/url-policy.ts'
import { cellsOf, readMarkdown, type TextRun, taskMark, textRunsOf } from './markdown.ts'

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
blockquote { margin: 12px 0; padding-left: 12px; border-left: 3px solid #ddd; color: #444; }
pre { white-space: pre-wrap; }
`

/** A whole page, ready to be printed. */
export async function renderMeetingPdfHtml(page: MeetingPdfPageInput): Promise<string> {
  const { title, meta, markdown, emptyMessage } = page
  const body = [`<h1>${escapeHtml(title)}</h1>`]
  if (meta !== undefined) body.push(`<p class="meta">${escapeHtml(meta)}</p>`)
  if (markdown?.trim()) body.push(await markdownToHtml(markdown))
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

/** Nothing in the text becomes markup but what Markdown means. */
export async function markdownToHtml(markdown: string): Promise<string> {
  return blocks(await readMarkdown(markdown))
}

function blocks(nodes: readonly RootContent[]): string {
  return nodes.map(block).join('\n')
}

function block(node: RootContent): string {
  switch (node.type) {
    case 'heading': {
      const level = Math.min(node.depth, 3)
      return `<h${level}>${inline(node.children)}</h${level}>`
    }
    case 'paragraph':
      return `<p>${inline(node.children)}</p>`
    case 'list': {
      const items = node.children.map(item).join('\n')
      return node.ordered ? `<ol start="${node.start ?? 1}">\n${items}\n</ol>` : `<ul>\n${items}\n</ul>`
    }
    case 'table': {
      const [header, ...rows] = cellsOf(node)
      const head = header ? `<thead>${tableRow(header, 'th')}</thead>` : ''
      return `<table>${head}<tbody>${rows.map((row) => tableRow(row, 'td')).join('')}</tbody></table>`
    }
    case 'thematicBreak':
      return '<hr>'
    case 'blockquote':
      return `<blockquote>${blocks(node.children)}</blockquote>`
    case 'footnoteDefinition':
      return `<p>[${escapeHtml(node.identifier)}]</p>${blocks(node.children)}`
    case 'code':
    case 'html':
      return `<pre>${escapeHtml(node.value)}</pre>`
    default:
      return ''
  }
}

function item({ checked, children: [first, ...rest] }: ListItem): string {
  const text = first?.type === 'paragraph' ? inline(first.children) : first ? block(first) : ''
  return `<li>${taskMark(checked)}${text}${blocks(rest)}</li>`
}

function tableRow(cells: readonly PhrasingContent[][], tag: 'th' | 'td'): string {
  return `<tr>${cells.map((cell) => `<${tag}>${inline(cell)}</${tag}>`).join('')}</tr>`
}

function inline(nodes: readonly PhrasingContent[]): string {
  return textRunsOf(nodes).map(run).join('')
}

function run({ text, bold, italic, struck, code, url }: TextRun): string {
  let html = escapeHtml(text).replaceAll('\n', '<br>')
  if (code) html = `<code>${html}</code>`
  if (struck) html = `<del>${html}</del>`
  if (italic) html = `<em>${html}</em>`
  if (bold) html = `<strong>${html}</strong>`
  return isAllowedExternalUrl(url) ? `<a href="${escapeHtml(url ?? '')}">${html}</a>` : html
}
