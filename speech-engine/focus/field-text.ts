import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { childrenOf } from './focus-tracker.ts'

/** Stands in a text for a part that is an element of its own, such as a paragraph of a web editor. */
export const EMBEDDED = '\uFFFC'
/** As many parts around the caret are read of a long document. */
const PARTS_READ = 64
const DEEPEST = 8
/** A file that somebody opened in an editor can be larger than any reader has use for. */
const LONGEST = 200_000

type Attributes = Record<string, string>

interface FieldText {
  text: string
  /** In UTF-16 units, as this language counts. */
  caret: number | null
  /** The innermost element with the caret, and the character there by its own count. */
  place: Place | null
}

/** Web editors name what is empty so, and some what is "not-empty". Firefox tells their hint as its text. */
const SHOWS_HINT = /(?:^|[\s-])(?<!not-|non-)(?:blank|empty|placeholder)(?:\s|$)/
const NO_TEXT: FieldText = { text: '', caret: null, place: null }

export interface Place {
  element: Accessible
  position: number
  isAfterLineBreak: boolean
}

/** The text of a field with its caret, that of the elements in it included. */
export async function readText(
  bus: AccessibilityBus,
  element: Accessible,
  depth = 0,
  known?: Attributes,
): Promise<FieldText> {
  const [count, position, { class: className = '' }] = await Promise.all([
    bus.property(element, 'Text.CharacterCount').then(Number),
    bus.property(element, 'Text.CaretOffset').then(Number),
    known ?? attributesOf(bus, element),
  ])
  // The part that is read moves in large steps, so that a key stroke leaves it where it was.
  const step = LONGEST / 4
  const from = count > LONGEST ? Math.max(0, Math.floor(position / step) - 1) * step : 0
  const [whole] = await bus.call(element, 'Text.GetText', 'ii', from, Math.min(count, from + LONGEST))
  const text = String(whole)
  const caret = position < 0 ? null : unitsBefore(text, position - from)
  const place = caret === null ? null : { element, position, isAfterLineBreak: text[caret - 1] === '\n' }
  if (SHOWS_HINT.test(className)) return { text: '', caret: caret && 0, place }
  const field = { text, caret, place }
  return text.includes(EMBEDDED) && depth < DEEPEST ? withParts(bus, element, field, depth) : field
}

/** The interface counts characters, of which some take two units. */
function unitsBefore(text: string, characters: number): number {
  let units = 0
  for (let left = characters; left > 0 && units < text.length; left--)
    units += (text.codePointAt(units) ?? 0) > 0xffff ? 2 : 1
  return units
}

async function attributesOf(bus: AccessibilityBus, element: Accessible): Promise<Attributes> {
  const [attributes] = await bus.call(element, 'Accessible.GetAttributes').catch(() => [])
  return (attributes ?? {}) as Attributes
}

async function withParts(
  bus: AccessibilityBus,
  element: Accessible,
  outer: FieldText,
  depth: number,
): Promise<FieldText> {
  const children = await childrenOf(bus, element)
  const attributes = await Promise.all(children.map((child) => attributesOf(bus, child)))
  // Plain pieces of text are a part of the outer text already, and so are the signs of lists.
  const parts = children
    .map((child, index) => ({ child, known: attributes[index] ?? {} }))
    .filter(({ known: { tag } }) => tag && tag !== '::marker')
  const pieces = outer.text.split(EMBEDDED)
  const before = outer.text.slice(0, outer.caret ?? 0).split(EMBEDDED).length - 1
  const first = Math.max(0, Math.floor(before / (PARTS_READ / 2)) - 1) * (PARTS_READ / 2)
  const last = Math.min(pieces.length - 1, first + PARTS_READ)
  const inner = await Promise.all(
    parts
      .slice(first, last)
      // What a page's style writes, such as the hint in an empty editor, nobody has typed.
      .map(({ child, known }) =>
        known.tag?.startsWith('::') ? NO_TEXT : readText(bus, child, depth + 1, known).catch(() => NO_TEXT),
      ),
  )
  let text = ''
  let { caret, place }: Pick<FieldText, 'caret' | 'place'> = { caret: null, place: outer.place }
  let passed = pieces.slice(0, first).reduce((sum, piece) => sum + piece.length + 1, 0)
  for (let index = first; index <= last; index++) {
    const piece = pieces[index] ?? ''
    if (outer.caret !== null && outer.caret >= passed && outer.caret <= passed + piece.length) {
      caret ??= text.length + outer.caret - passed
    }
    text += piece
    passed += piece.length + 1
    const part = inner[index - first]
    if (index === last || !part || part === NO_TEXT) continue
    // An empty paragraph holds a line break of its own.
    const content = part.text.replace(/\n$/, '')
    if (part.caret !== null) {
      caret = text.length + Math.min(part.caret, content.length)
      place = part.place
    }
    const isInline = parts[index]?.known.display?.startsWith('inline')
    text += content + (isInline || (index === last - 1 && !pieces[last]) ? '' : '\n')
  }
  return { text, caret, place }
}
