import type { Nodes } from 'mdast'

const BREAKS = /^(?:<br\s*\/?>\s*)+$/i

/** Models write "<br>" where Markdown has no line break, as in the cells of a table. */
export function readWrittenBreaks(node: Nodes): void {
  if (node.type === 'html' && BREAKS.test(node.value)) Object.assign(node, { type: 'break' })
  if ('children' in node) for (const child of node.children) readWrittenBreaks(child)
}
