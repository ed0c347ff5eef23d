/** Recognisers fall into loops over music, noise and silence: the same words again and again. */

/** Nobody says a phrase so often, but many a "no, no, no, no", and numbers have many zeros. */
const SHORTEST_LOOP = { phrase: 4, word: 8, number: 20 }
const LONGEST_WORD = 4
const LONGEST_UNIT = 41
const PASSES = 3
const SEPARATOR = /[\s,.!?…·]/
const SEPARATORS = new RegExp(SEPARATOR, 'g')
const BLANK = /\s/
const LINE_BREAK = /[\n\r\u2028\u2029]/
/** A text that loses more than this to its loops was nothing but loops. */
const DEGENERATE_RATIO = 0.5

/** Leaves one of each unit that is said more often in a row than anybody would. */
export function collapseRepeats(text: string): string {
  let collapsed = text
  for (let pass = 0; pass < PASSES; pass++) {
    const before = collapsed
    collapsed = collapseOnce(before)
    if (collapsed === before) break
  }
  return collapsed.replace(/\s{2,}/g, ' ').trim()
}

export function isDegenerateTranscript(text: string): boolean {
  const trimmed = text.trim()
  return trimmed !== '' && collapseRepeats(trimmed).length < DEGENERATE_RATIO * trimmed.length
}

/** Many segments that say the same become one that lasts as long as all of them. */
export function collapseRepeatedSegments<Segment extends { text: string; start: number; end: number }>(
  segments: readonly Segment[],
): Segment[] {
  const runs: Segment[][] = []
  for (const segment of segments) {
    const text = collapseRepeats(segment.text)
    if (!text) continue
    const last = runs.at(-1)
    if (last?.[0] && normalizeForCompare(last[0].text) === normalizeForCompare(text)) last.push({ ...segment, text })
    else runs.push([{ ...segment, text }])
  }
  return runs.flatMap((run) => {
    const [first, last] = [run[0], run.at(-1)]
    return first && last && run.length >= SHORTEST_LOOP.phrase ? [{ ...first, end: last.end }] : run
  })
}

function normalizeForCompare(text: string): string {
  return text.replace(SEPARATORS, '').toLowerCase()
}

/** A scan and no pattern: one that tries again from every place could stall the program on a long text. */
function collapseOnce(text: string): string {
  const characters = [...text]
  let collapsed = ''
  for (let at = 0; at < characters.length; ) {
    const loop = findLoop(characters, at)
    collapsed += characters.slice(at, at + (loop?.unit ?? 1)).join('')
    at = loop?.end ?? at + 1
  }
  return collapsed
}

/** Words before single characters: "haha" is a loop of "ha". */
const UNIT_LENGTHS = [...Array.from({ length: LONGEST_UNIT - 1 }, (_, index) => index + 2), 1]

function findLoop(characters: readonly string[], at: number): { unit: number; end: number } | undefined {
  if (BLANK.test(characters[at] ?? '')) return undefined
  const lineBreak = characters.slice(at, at + LONGEST_UNIT).findIndex((character) => LINE_BREAK.test(character))
  for (const unit of UNIT_LENGTHS) {
    if (lineBreak >= 0 && unit > lineBreak) continue
    if (BLANK.test(characters[at + unit - 1] ?? ' ')) continue
    let end = at + unit
    let copies = 1
    for (let next = endOfCopy(characters, at, unit, end); next; next = endOfCopy(characters, at, unit, end)) {
      end = next
      copies++
    }
    if (copies >= leastCopies(characters.slice(at, at + unit).join(''))) return { unit, end }
  }
  return undefined
}

function leastCopies(unit: string): number {
  if (/\d/.test(unit)) return SHORTEST_LOOP.number
  // "Es, y" is a "yes" as well.
  return unit.replace(SEPARATORS, '').length <= LONGEST_WORD ? SHORTEST_LOOP.word : SHORTEST_LOOP.phrase
}

/** Where another copy of the unit ends that follows at once or behind separators. */
function endOfCopy(characters: readonly string[], unitAt: number, unit: number, from: number): number | undefined {
  for (let start = from; start + unit <= characters.length; start++) {
    let same = 0
    while (same < unit && characters[start + same] === characters[unitAt + same]) same++
    if (same === unit) return start + unit
    if (!SEPARATOR.test(characters[start] ?? '')) return undefined
  }
  return undefined
}
