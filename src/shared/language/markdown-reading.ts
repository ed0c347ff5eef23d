import type { List, Nodes, RootContent } from 'mdast'

/**
 * How the pages and the files read the Markdown of language models, so that every word of it is shown. "3~4월, 10~15%"
 * strikes nothing out.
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

/** "2026. 1. 5." begins a date and no list, as does "- 12. 30." */
const DATE = /^[ \t]*(?:\d{4}(?=\. \d)|[-*+] (?:\[[ x]\] )?\d+(?=\. ))/
/** Up to its end, or that of an answer which is still being written. */
const CODE = /^[ \t]*(?<fence>`{3,}|~{3,})[\s\S]*?(?:^[ \t]*\k<fence>|(?![\s\S]))/
const CODE_IN_TEXT = /(?<quote>`+)[^`\n]+\k<quote>/
/** "\\server\_old" and "\d+\.\d+": whoever writes a backslash before a letter means each of them. */
const PATH = /(?<![^\s`])[^\s`]*(?<!\\)(?:\\\\)*\\[a-z\d][^\s`]*/
const SPECIAL = new RegExp([CODE, CODE_IN_TEXT, DATE, PATH].map(({ source }) => source).join('|'), 'gim')

/** Markdown with a backslash before what looks like a sign of it and is none. */
export function withPlainSigns(markdown: string): string {
  return markdown.replace(SPECIAL, (found, fence?: string, quote?: string) => {
    if (fence || quote) return found
    return found.includes('\\') ? found.replace(/\\(?=[!-/:-@[-`{}~])/g, '\\\\') : `${found}\\`
  })
}

/** Changes what was read from a text to what its writer meant. */
export function readAsMeant(document: Nodes, markdown: { toString(): string }): void {
  readStars(document, String(markdown))
  readWrittenBreaks(document)
  endAddresses(document)
  widenTables(document)
}

const WORD = '[\\p{Script=Latin}\\p{N}]'
/** What stands beside stars that join, as in "2**3 + 4**2" and "5*3*2". */
const [JOINS_BEFORE, JOINS_BEHIND] = [new RegExp(`(?:${WORD}|[)\\]/])$`, 'u'), new RegExp(`^(?:${WORD}|[(/])`, 'u')]
const [STAR_BEFORE, STAR_BEHIND] = [/[\p{L}\p{N}).\]/]$/u, new RegExp(`^\\.?${WORD}`, 'u')]

const beside = (text: string, start: number, end: number) =>
  [text.slice(Math.max(0, start - 2), start), text.slice(end, end + 3)] as const

/** Whether the stars around a text lay it out. "Schüler*innen", "5*3*2", ".*a.*b" and "*.txt,*.md" have stars of their own. */
function isLaidOut(stars: string, text: string, [before, behind]: ReturnType<typeof beside>): boolean {
  if (stars === '__') return !/^[a-z\d_]+$/.test(text)
  if (stars === '**') return !JOINS_BEFORE.test(before) || !JOINS_BEHIND.test(behind) || /^\p{L}+$/u.test(text)
  // Korean, Japanese and Chinese put no space before a word that they stress.
  if (/^(?:(?!\p{Script=Latin})\p{L})+$/u.test(text)) return true
  return stars !== '*' || !(STAR_BEFORE.test(before) || STAR_BEHIND.test(behind) || /^[.,;:!?)\]|/]/.test(text))
}

/** Without the stars of bold type. */
export function withoutBold(text: string): string {
  return text.replace(/\*\*(?=\S)([^*\n]+)(?<=\S|[:：] )\*\*/g, (found, bold: string, start: number) =>
    isLaidOut('**', bold, beside(text, start, start + found.length)) ? bold : found,
  )
}

function readStars(node: Nodes, markdown: string): void {
  if (!('children' in node)) return
  const children: Nodes[] = node.children
  for (const child of [...children]) {
    readStars(child, markdown)
    if (child.type === 'list' && child.ordered) {
      children.splice(children.indexOf(child), 1, ...withOwnNumbers(child, markdown))
    }
    if (child.type !== 'emphasis' && child.type !== 'strong') continue
    const [start = 0, end = 0] = [child.position?.start.offset, child.position?.end.offset]
    const signs = markdown.slice(start, start + (child.type === 'strong' ? 2 : 1))
    const text = markdown.slice(start + signs.length, end - signs.length)
    if (isLaidOut(signs, text, beside(markdown, start, end))) continue
    const sign: Nodes = { type: 'text', value: signs }
    children.splice(children.indexOf(child), 1, sign, ...child.children, { ...sign })
  }
}

/** Markdown counts on by itself, which makes the 4th of "3. Mai" and "24. Mai". Models may number each point with 1. */
function withOwnNumbers(list: List, markdown: string): RootContent[] {
  const lists: List[] = []
  let last: number | undefined
  for (const item of list.children) {
    const number = Number.parseInt(markdown.slice(item.position?.start.offset), 10)
    const goesOn = last !== undefined && (number === last + 1 || (number === 1 && last === 1))
    if (goesOn) lists.at(-1)?.children.push(item)
    else lists.push({ ...list, start: number, children: [item] })
    last = number
  }
  return lists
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

/** A row may have more cells than the table's head. */
function widenTables(node: Nodes): void {
  if (node.type === 'table') {
    const width = Math.max(...node.children.map(({ children }) => children.length))
    node.align = Array.from({ length: width }, (_, column) => node.align?.[column] ?? null)
  }
  if ('children' in node) node.children.forEach(widenTables)
}
