import type { Paragraph, Table } from 'docx'
import { type MarkdownBlock, parseInlineRuns, parseMarkdownBlocks } from './markdown-blocks.ts'

/** The writer is loaded with the first Word file: most runs of the program never write one. */
type Docx = typeof import('docx')

export async function markdownToDocx(markdown: string, title: string): Promise<Buffer> {
  const docx = await import('docx')
  const { Document, HeadingLevel, Packer, Paragraph } = docx
  const heading = new Paragraph({ heading: HeadingLevel.TITLE, children: textRuns(docx, title, { isLiteral: true }) })
  const body = parseMarkdownBlocks(markdown).flatMap((block) => elementsOf(docx, block))
  return Packer.toBuffer(new Document({ sections: [{ children: [heading, ...body] }] }))
}

function elementsOf(docx: Docx, block: MarkdownBlock): (Paragraph | Table)[] {
  const { HeadingLevel, Paragraph, TextRun } = docx
  const levels = { 1: HeadingLevel.HEADING_1, 2: HeadingLevel.HEADING_2, 3: HeadingLevel.HEADING_3 }
  switch (block.kind) {
    case 'heading':
      return [new Paragraph({ heading: levels[block.level], children: textRuns(docx, block.text) })]
    case 'bullet':
      return [new Paragraph({ bullet: { level: 0 }, children: textRuns(docx, block.text) })]
    case 'checkbox': {
      const box = new TextRun(block.checked ? '☑ ' : '☐ ')
      return [new Paragraph({ bullet: { level: 0 }, children: [box, ...textRuns(docx, block.text)] })]
    }
    case 'paragraph':
      return block.lines.map((line) => new Paragraph({ children: textRuns(docx, line) }))
    case 'rule':
      return [new Paragraph({})]
    case 'table':
      return tableOf(docx, block.header, block.rows)
  }
}

function tableOf(docx: Docx, header: readonly string[], rows: readonly string[][]): Table[] {
  const { Paragraph, Table, TableCell, TableRow, WidthType } = docx
  const row = (cells: readonly string[], isHeader: boolean) =>
    new TableRow({
      tableHeader: isHeader,
      children: cells.map(
        (cell) =>
          new TableCell({ children: [new Paragraph({ children: textRuns(docx, cell, { isBold: isHeader }) })] }),
      ),
    })
  const all = [...(header.length > 0 ? [row(header, true)] : []), ...rows.map((cells) => row(cells, false))]
  return all.length > 0 ? [new Table({ width: { size: 100, type: WidthType.PERCENTAGE }, rows: all })] : []
}

function textRuns({ TextRun }: Docx, text: string, { isBold = false, isLiteral = false } = {}) {
  const runs = isLiteral ? [{ text, bold: false }] : parseInlineRuns(text)
  const shown = runs.length > 0 ? runs : [{ text: '', bold: false }]
  return shown.map((run) => new TextRun({ text: withoutControls(run.text), bold: run.bold || isBold }))
}

/** A single one of these makes the whole file unreadable. */
function withoutControls(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  return text.toWellFormed().replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
}
