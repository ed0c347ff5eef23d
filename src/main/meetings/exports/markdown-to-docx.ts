import type { ILevelsOptions, IParagraphOptions, Paragraph, ParagraphChild, Table } from 'docx'
import type { List, ListItem, PhrasingContent, RootContent } from 'mdast'
import { textLanguageOf } from '../../../shared/language/text-language.ts'
import { isAllowedExternalUrl } from '../../../shared/url-policy.ts'
import { cellsOf, readMarkdown, type TextRun, taskMark, textRunsOf } from './markdown.ts'

/** The writer is loaded with the first Word file: most runs of the program never write one. */
type Docx = typeof import('docx')

/** As Word's own bullets have it, in twentieths of a point. */
const INDENT = 720
const DEEPEST_LEVEL = 8

export async function markdownToDocx(markdown: string, title: string): Promise<Buffer> {
  const docx = await import('docx')
  const writer = new WordWriter(docx)
  const heading = new docx.Paragraph({ heading: docx.HeadingLevel.TITLE, children: writer.textRuns([{ text: title }]) })
  const children = [heading, ...writer.write(await readMarkdown(markdown))]
  const value = textLanguageOf(`${title}\n${markdown}`)
  // For Word, Thai is a script of the third kind.
  const language = { value, eastAsia: value, bidirectional: value }
  return docx.Packer.toBuffer(
    new docx.Document({
      styles: { default: { document: { run: { language } } } },
      numbering: { config: writer.numberings },
      sections: [{ children }],
    }),
  )
}

class WordWriter {
  /** One for each numbered list, since each begins at a number of its own. */
  readonly numberings: { reference: string; levels: ILevelsOptions[] }[] = []
  readonly #docx: Docx

  constructor(docx: Docx) {
    this.#docx = docx
  }

  /** The level is how far to the right something stands: in how many lists and quotations. */
  write(nodes: readonly RootContent[], level = 0): (Paragraph | Table)[] {
    return nodes.flatMap((node) => this.#block(node, level))
  }

  textRuns(runs: readonly TextRun[]): ParagraphChild[] {
    const { ExternalHyperlink, TextRun } = this.#docx
    return runs.flatMap(({ text, bold = false, italic = false, struck = false, code, url }): ParagraphChild[] => {
      const look = { bold, italics: italic, strike: struck, ...(code && { font: 'Consolas' }) }
      const lines = withoutControls(text).split('\n')
      const children = lines.map((line, index) => new TextRun({ ...look, text: line, ...(index > 0 && { break: 1 }) }))
      return url && isAllowedExternalUrl(url) ? [new ExternalHyperlink({ link: url, children })] : children
    })
  }

  #block(node: RootContent, level: number): (Paragraph | Table)[] {
    const { HeadingLevel, Paragraph } = this.#docx
    const indent = level > 0 && { indent: { left: INDENT * level } }
    const paragraph = (runs: readonly TextRun[], options: IParagraphOptions = {}) => [
      new Paragraph({ ...indent, ...options, children: this.textRuns(runs) }),
    ]
    switch (node.type) {
      case 'heading': {
        const headings = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2] as const
        return paragraph(textRunsOf(node.children), { heading: headings[node.depth - 1] ?? HeadingLevel.HEADING_3 })
      }
      case 'paragraph':
        return paragraph(textRunsOf(node.children))
      case 'list':
        return this.#list(node, level)
      case 'table':
        return [this.#table(cellsOf(node))]
      case 'thematicBreak':
        return paragraph([])
      case 'blockquote':
        return this.write(node.children, level + 1)
      case 'footnoteDefinition':
        return [...paragraph([{ text: `[${node.identifier}]` }]), ...this.write(node.children, level)]
      case 'code':
      case 'html':
        return paragraph([{ text: node.value, code: true }])
      default:
        return []
    }
  }

  #list({ ordered, start, children }: List, outerLevel: number): (Paragraph | Table)[] {
    const level = Math.min(outerLevel, DEEPEST_LEVEL)
    const marker = ordered
      ? { numbering: { reference: this.#numberFrom(start ?? 1, level), level } }
      : { bullet: { level } }
    return children.flatMap((item) => this.#item(item, marker, level))
  }

  #item({ checked, children }: ListItem, marker: IParagraphOptions, level: number): (Paragraph | Table)[] {
    const [first] = children
    const text = first?.type === 'paragraph' ? textRunsOf(first.children) : []
    const mark = taskMark(checked)
    const runs = this.textRuns(mark ? [{ text: mark }, ...text] : text)
    const rest = first?.type === 'paragraph' ? children.slice(1) : children
    return [new this.#docx.Paragraph({ ...marker, children: runs }), ...this.write(rest, level + 1)]
  }

  #numberFrom(start: number, level: number): string {
    const reference = `list-${this.numberings.length}`
    const { LevelFormat } = this.#docx
    const style = { paragraph: { indent: { left: INDENT * (level + 1), hanging: INDENT / 2 } } }
    const numbers = { level, format: LevelFormat.DECIMAL, text: `%${level + 1}.`, start, style }
    this.numberings.push({ reference, levels: [numbers] })
    return reference
  }

  #table(rows: readonly PhrasingContent[][][]): Table {
    const { Paragraph, Table, TableCell, TableRow, WidthType } = this.#docx
    const cell = (nodes: readonly PhrasingContent[], bold: boolean) =>
      new TableCell({ children: [new Paragraph({ children: this.textRuns(textRunsOf(nodes, { bold })) })] })
    return new Table({
      width: { size: 100, type: WidthType.PERCENTAGE },
      rows: rows.map((cells, index) => {
        const isHeader = index === 0
        return new TableRow({ tableHeader: isHeader, children: cells.map((one) => cell(one, isHeader)) })
      }),
    })
  }
}

/** A single one of these makes the whole file unreadable. */
function withoutControls(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  return text.toWellFormed().replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
}
