import type { PhrasingContent, RootContent, Table } from 'mdast'
import { GFM, MARKDOWN_READING, readAsMeant, withPlainSigns } from '../../../shared/language/markdown-reading.ts'

/** A stretch of text in one look. */
export interface TextRun {
  text: string
  bold?: boolean
  italic?: boolean
  struck?: boolean
  code?: boolean
  url?: string
}

/** Read as the pages read it, so that a file shows what the screen does. The reader is loaded with the first file. */
export async function readMarkdown(markdown: string): Promise<RootContent[]> {
  const [{ fromMarkdown }, { gfmFromMarkdown }, { gfm }] = await Promise.all([
    import('mdast-util-from-markdown'),
    import('mdast-util-gfm'),
    import('micromark-extension-gfm'),
  ])
  const extensions = [gfm(GFM), MARKDOWN_READING]
  const text = withPlainSigns(markdown)
  const document = fromMarkdown(text, { extensions, mdastExtensions: [gfmFromMarkdown()] })
  readAsMeant(document, text)
  return document.children
}

/** A line break is a "\n" in the text. */
export function textRunsOf(nodes: readonly PhrasingContent[], look: Omit<TextRun, 'text'> = {}): TextRun[] {
  return nodes.flatMap((node): TextRun[] => {
    switch (node.type) {
      case 'strong':
        return textRunsOf(node.children, { ...look, bold: true })
      case 'emphasis':
        return textRunsOf(node.children, { ...look, italic: true })
      case 'delete':
        return textRunsOf(node.children, { ...look, struck: true })
      case 'link':
        return textRunsOf(node.children, { ...look, url: node.url })
      case 'linkReference':
        return textRunsOf(node.children, look)
      // Never fetched: words spoken in a meeting can make a model write an address that carries the minutes away.
      case 'image':
        return [{ ...look, text: node.alt || node.url, url: node.url }]
      case 'imageReference':
        return [{ ...look, text: node.alt ?? '' }]
      case 'footnoteReference':
        return [{ ...look, text: `[${node.identifier}]` }]
      case 'break':
        return [{ ...look, text: '\n' }]
      case 'inlineCode':
        return [{ ...look, text: node.value, code: true }]
      default:
        return [{ ...look, text: node.value }]
    }
  })
}

/** The text of each row's cells. All rows are as wide as the widest. */
export function cellsOf({ align, children: rows }: Table): PhrasingContent[][][] {
  return rows.map(({ children }) => (align ?? []).map((_, column) => children[column]?.children ?? []))
}

/** What stands before the text of a to-do. */
export function taskMark(checked: boolean | null | undefined): string {
  if (typeof checked !== 'boolean') return ''
  return checked ? '☑ ' : '☐ '
}
