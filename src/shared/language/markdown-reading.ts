import type { Nodes } from 'mdast'

/**
 * How the pages read the Markdown of language models, so that every word of it is shown. "3~4월, 10~15%" strikes
 * nothing out.
 */
export const GFM = { singleTilde: false } as const

/** Behind or before these, "**결정(안)**은" is bold as well: Korean, Japanese and Chinese go on without a blank. */
const BESIDE_BOLD = ')]"\'%.,:;!?…“”‘’「」『』《》〈〉【】（）。、，：；！？％'

export const MARKDOWN_READING = {
  // "[12:34]: Agreed" would be the address of each "[12:34]", and shown nowhere. A line is no heading because a rule
  // follows it, and indented text no code.
  disable: { null: ['definition', 'setextUnderline', 'codeIndented'] },
  attentionMarkers: { null: Array.from(BESIDE_BOLD, (character) => character.charCodeAt(0)) },
}

/** Code, whose end may still be coming; a date; and what stands before a star within a word or between numbers. */
const CODE_OR_PLAIN =
  /(`+)[\s\S]*?(?:\1|(?![\s\S]))|^[ \t]*\d{4}(?=\. \d)|[\p{Script=Latin}\p{N}](?=\*[\p{Script=Latin}\p{N}])/gmu

/** With a backslash before what looks like a sign of Markdown: "2026. 1. 5." is no list, and "Schüler*innen" has a star. */
export function withPlainSigns(markdown: string): string {
  return markdown.replace(CODE_OR_PLAIN, (found, code?: string) => (code ? found : `${found}\\`))
}

/** Changes what was read to what its writer meant. */
export function readAsMeant(document: Nodes): void {
  readWrittenBreaks(document)
  widenTables(document)
}

/** Without the stars of bold type. */
export function withoutBold(text: string): string {
  return text.replace(/\*\*(?=\S)([^*\n]+)\*\*/g, '$1')
}

const BREAKS = /^(?:<br\s*\/?>\s*)+$/i

/** Models end a line where they mean it to end, and write "<br>" where Markdown has no line break, as in a table's cells. */
function readWrittenBreaks(node: Nodes): void {
  if (node.type === 'html' && BREAKS.test(node.value)) Object.assign(node, { type: 'break' })
  if (!('children' in node)) return
  const children: Nodes[] = node.children
  for (const child of [...children]) {
    readWrittenBreaks(child)
    if (child.type !== 'text') continue
    const place = children.indexOf(child)
    const text = children[place - 1]?.type === 'break' ? child.value.replace(/^\n/, '') : child.value
    const lines = text.split('\n').flatMap((value): Nodes[] => [{ type: 'break' }, { type: 'text', value }])
    children.splice(place, 1, ...lines.slice(1))
  }
}

/** A row may have more cells than the table's head. */
function widenTables(node: Nodes): void {
  if (node.type === 'table') {
    const width = Math.max(...node.children.map(({ children }) => children.length))
    node.align = Array.from({ length: width }, (_, column) => node.align?.[column] ?? null)
  }
  if ('children' in node) node.children.forEach(widenTables)
}
