import type { FileChild, TextRun } from 'docx'
import { type MarkdownBlock, parseInlineRuns, parseMarkdownBlocks, taskMark } from './markdown.ts'

export async function markdownToDocx(markdown: string, title: string): Promise<Buffer> {
  // Loaded with the first Word file: most runs of the program never write one.
  const docx = await import('docx')
  const { HeadingLevel, Paragraph, Table, TableCell, TableRow } = docx
  const HEADING_LEVELS = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2, HeadingLevel.HEADING_3]

  const inlineTextRuns = (text: string, forceBold = false): TextRun[] =>
    parseInlineRuns(withoutControls(text)).map((run) => new docx.TextRun({ ...run, bold: run.bold || forceBold }))

  const tableRow = (cells: readonly string[], isHeader: boolean) =>
    new TableRow({
      tableHeader: isHeader,
      children: cells.map(
        (cell) => new TableCell({ children: [new Paragraph({ children: inlineTextRuns(cell, isHeader) })] }),
      ),
    })

  const elementsOf = (block: MarkdownBlock): FileChild[] => {
    switch (block.kind) {
      case 'heading':
        return [new Paragraph({ heading: HEADING_LEVELS[block.level - 1], children: inlineTextRuns(block.text) })]
      case 'bullet':
        return [new Paragraph({ bullet: { level: 0 }, children: inlineTextRuns(block.text) })]
      case 'checkbox': {
        const children = [new docx.TextRun(taskMark(block.checked)), ...inlineTextRuns(block.text)]
        return [new Paragraph({ bullet: { level: 0 }, children })]
      }
      case 'paragraph':
        return block.lines.map((line) => new Paragraph({ children: inlineTextRuns(line) }))
      case 'rule':
        return [new Paragraph({})]
      case 'table': {
        const header = block.header.length > 0 ? [tableRow(block.header, true)] : []
        const rows = [...header, ...block.rows.map((row) => tableRow(row, false))]
        return rows.length > 0 ? [new Table({ width: { size: 100, type: docx.WidthType.PERCENTAGE }, rows })] : []
      }
    }
  }

  const heading = new Paragraph({ heading: HeadingLevel.TITLE, children: inlineTextRuns(title) })
  const children = [heading, ...parseMarkdownBlocks(markdown).flatMap(elementsOf)]
  return docx.Packer.toBuffer(new docx.Document({ sections: [{ children }] }))
}

/** A single one of these makes the whole file unreadable. */
function withoutControls(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  return text.toWellFormed().replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
}
