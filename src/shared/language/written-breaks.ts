import type { Nodes } from 'mdast'

const BREAKS = /^(?:<br\s*\/?>\s*)+$/i

/** Models end a line where they mean it to end, and write "<br>" where Markdown has no line break, as in a table's cells. */
export function readWrittenBreaks(node: Nodes): void {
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
