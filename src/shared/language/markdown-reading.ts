import type { Nodes } from 'mdast'

/**
 * How the pages and the files read the Markdown of language models, so that every word of it is shown. "3~4월, 10~15%"
 * strikes nothing out.
 */
export const GFM = { singleTilde: false } as const

/** Behind or before these, "**결정(안)**은" is bold as well: Korean, Japanese and Chinese go on without a blank. */
const BESIDE_BOLD = ')]"\'%.,:;!?…“”‘’「」『』《》〈〉【】（）。、，：；！？％'

export const MARKDOWN_READING = {
  // "[12:34]: Agreed" would be the address of each "[12:34]", and shown nowhere.
  disable: { null: ['definition'] },
  attentionMarkers: { null: Array.from(BESIDE_BOLD, (character) => character.charCodeAt(0)) },
}

/** "2026. 1. 5." begins a date and no list, as does "- 12. 30." */
const DATE = /[ \t]*(?:\d{4}(?=\. \d)|[-*+] (?:\[[ x]\] )?\d+(?=\. ))/
/** Up to its end, or that of an answer which is still being written. */
const CODE = /[ \t]*(`{3,}|~{3,})[\s\S]*?(?:^[ \t]*\1|(?![\s\S]))/
const CODE_OR_DATE = new RegExp(`^${CODE.source}|^${DATE.source}`, 'gim')

export function withDates(markdown: string): string {
  return markdown.replace(CODE_OR_DATE, (found, fence?: string) => (fence ? found : `${found}\\`))
}

/** Changes what was read to what its writer meant. */
export function readAsMeant(document: Nodes): void {
  readWrittenBreaks(document)
  endAddresses(document)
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

/** An address as it is written in a text, and a word that follows it without a blank. */
const ADDRESS_AND_WORD = /^((?:https?:\/\/|www\.)[!-~]*?\w)([)\]*"'.,:;!?]*[^\0-~].*)$/is

/** "https://example.com에서" leads to example.com. */
function endAddresses(node: Nodes): void {
  if (!('children' in node)) return
  const children: Nodes[] = node.children
  for (const child of [...children]) {
    endAddresses(child)
    const [text] = child.type === 'link' ? child.children : []
    if (child.type !== 'link' || text?.type !== 'text' || !child.url.endsWith(text.value)) continue
    const [, address, word] = ADDRESS_AND_WORD.exec(text.value) ?? []
    if (!address || !word) continue
    text.value = address
    child.url = child.url.slice(0, -word.length)
    children.splice(children.indexOf(child) + 1, 0, { type: 'text', value: word })
  }
}
