type Lines = readonly string[]

interface Version {
  /** What stands in the place of each earlier line. */
  readonly standing: readonly { readonly lines: Lines; readonly isChanged: boolean }[]
  /** What was added before each, and after the last. */
  readonly added: readonly Lines[]
}

/**
 * Joins two versions of a text that were changed apart. Of a line that both changed the own one counts, and what both
 * added in one place is there from both. The earlier lines may be marks, as `markOf` makes them.
 */
export function joinLines(earlier: Lines, own: string, other: string, markOf = (line: string) => line): string {
  const [ours, theirs] = [versionOf(earlier, own.split('\n'), markOf), versionOf(earlier, other.split('\n'), markOf)]
  const blank = markOf('')
  const joined = earlier.flatMap((line, place) => {
    const added = joinAdded(ours.added[place], theirs.added[place])
    const [mine, others] = [ours.standing[place], theirs.standing[place]]
    if (!mine?.isChanged) return [...added, ...(others?.lines ?? [])]
    if (!others?.isChanged) return [...added, ...mine.lines]
    if (line === blank) return [...added, ...joinAdded(mine.lines, others.lines)]
    return [...added, ...(mine.lines.length > 0 ? mine : others).lines]
  })
  return [...joined, ...joinAdded(ours.added[earlier.length], theirs.added[earlier.length])].join('\n')
}

function joinAdded(own: Lines = [], other: Lines = []): Lines {
  let same = 0
  while (same < Math.min(own.length, other.length) && own[same] === other[same]) same++
  if (same === other.length) return own
  if (same === own.length) return other
  // Both began with an empty line: each keeps its own.
  if (!own.slice(0, same).some(Boolean)) same = 0
  const rest = own.slice(same)
  return [...own.slice(0, same), ...other.slice(same).filter((line) => !(line && rest.includes(line))), ...rest]
}

function versionOf(earlier: Lines, lines: Lines, markOf: (line: string) => string): Version {
  const places = placesOf(earlier, lines.map(markOf))
  const standing: Version['standing'][number][] = []
  const added: Lines[] = []
  let [from, start] = [0, 0]
  for (let to = 0; to <= earlier.length; to++) {
    const end = to < earlier.length ? places[to] : lines.length
    if (end === undefined) continue
    // Changed lines take the place of the earlier ones in turn, and what is left over was added.
    for (; from < to; from++) {
      added[from] ??= []
      standing[from] = { lines: lines.slice(start, Math.min(start + 1, end)), isChanged: true }
      start = Math.min(start + 1, end)
    }
    added[to] = lines.slice(start, end)
    standing[to] = { lines: lines.slice(end, end + 1), isChanged: false }
    ;[from, start] = [to + 1, end + 1]
  }
  return { standing, added }
}

/** Where each earlier line is in the later ones. */
function placesOf(earlier: Lines, later: Lines): (number | undefined)[] {
  const places: (number | undefined)[] = earlier.map(() => undefined)
  const parts = [{ from: 0, to: earlier.length, start: 0, end: later.length }]
  for (let part = parts.pop(); part; part = parts.pop()) {
    let { from, to, start, end } = part
    while (from < to && start < end && earlier[from] === later[start]) places[from++] = start++
    while (from < to && start < end && earlier[to - 1] === later[end - 1]) places[--to] = --end
    const fixed = fixedPoints(earlier.slice(from, to), later.slice(start, end))
    if (fixed.length === 0) continue
    const [firstFrom, firstStart] = [from, start]
    for (const [place, laterPlace] of [...fixed, [to - from, end - start] as const]) {
      parts.push({ from, to: firstFrom + place, start, end: firstStart + laterPlace })
      ;[from, start] = [firstFrom + place, firstStart + laterPlace]
    }
  }
  return places
}

/** The longest row of lines that are in both once, and in the same order. */
function fixedPoints(earlier: Lines, later: Lines): (readonly [number, number])[] {
  const laterPlaces = placesOfSingles(later)
  interface Point {
    readonly places: readonly [number, number]
    readonly before: Point | undefined
  }
  /** For each length the row that ends earliest. */
  const rows: Point[] = []
  for (const [line, place] of placesOfSingles(earlier)) {
    const laterPlace = laterPlaces.get(line)
    if (laterPlace === undefined) continue
    let [low, high] = [0, rows.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((rows[middle]?.places[1] ?? 0) < laterPlace) low = middle + 1
      else high = middle
    }
    rows[low] = { places: [place, laterPlace], before: rows[low - 1] }
  }
  const points: (readonly [number, number])[] = []
  for (let point = rows.at(-1); point; point = point.before) points.push(point.places)
  return points.reverse()
}

function placesOfSingles(lines: Lines): Map<string, number> {
  const places = new Map<string, number>()
  const repeated = new Set<string>()
  for (const [place, line] of lines.entries()) {
    if (places.has(line)) repeated.add(line)
    places.set(line, place)
  }
  for (const line of repeated) places.delete(line)
  return places
}
