type Lines = readonly string[]
type Places = ReadonlyMap<string, number>

interface Standing {
  readonly lines: Lines
  readonly isChanged: boolean
  /** Some were added or removed beside it, so that these may belong in another's place. */
  readonly isUnclear: boolean
}

interface Version {
  /** What stands in the place of each earlier line. */
  readonly standing: readonly Standing[]
  /** What was added before each, and after the last. */
  readonly added: readonly Lines[]
}

type MarkOf = (line: string) => string

/**
 * Joins two versions of a text that were changed apart. Of a line that both changed the own one counts, and what both
 * added in one place is there from both. The earlier lines may be marks, as `markOf` makes them.
 */
export function joinLines(earlier: Lines, own: string, other: string, markOf: MarkOf = (line) => line): string {
  const [ours, theirs] = [versionOf(earlier, own.split('\n'), markOf), versionOf(earlier, other.split('\n'), markOf)]
  const isUnclear = (place: number) => ours.standing[place]?.isUnclear || theirs.standing[place]?.isUnclear
  const joined: Lines[] = []
  for (let [from, to] = [0, 0]; to <= earlier.length; to++) {
    if (isUnclear(to)) continue
    joined.push(joinUnclear(ours, theirs, earlier.slice(from, to), from, markOf))
    joined.push(joinStanding(ours.standing[to], theirs.standing[to]))
    from = to + 1
  }
  return joined.flat().join('\n')
}

function joinStanding(own: Standing | undefined, other: Standing | undefined): Lines {
  return (own?.isChanged ? own : other)?.lines ?? []
}

/** What stands in the place of some earlier lines, or none, with what was added around them. */
function joinUnclear(ours: Version, theirs: Version, earlier: Lines, from: number, markOf: MarkOf): Lines {
  const pairs = earlier.map((_, index) => [ours.standing[from + index], theirs.standing[from + index]] as const)
  if (pairs.some(([own, other]) => own?.isChanged && other?.isChanged)) {
    const known = new Set(earlier)
    const isNew = (line: string) => line === '' || !known.has(markOf(line))
    return joinAll(linesOf(ours, from, earlier.length), linesOf(theirs, from, earlier.length), isNew)
  }
  const addedAt = (place: number) => joinAdded(ours.added[place], theirs.added[place])
  return [
    ...pairs.flatMap(([own, other], index) => [...addedAt(from + index), ...joinStanding(own, other)]),
    ...addedAt(from + earlier.length),
  ]
}

function linesOf({ standing, added }: Version, from: number, length: number): Lines {
  const places = Array.from({ length }, (_, index) => from + index)
  return [
    ...places.flatMap((place) => [...(added[place] ?? []), ...(standing[place]?.lines ?? [])]),
    ...(added[from + length] ?? []),
  ]
}

/** What both have is there once, and what only one has if it is new. */
function joinAll(own: Lines, other: Lines, isNew: (line: string) => boolean): Lines {
  const places = placesOf(own, other)
  const joined: Lines[] = []
  let [from, start] = [0, 0]
  for (let to = 0; to <= own.length; to++) {
    const place = to < own.length ? places[to] : other.length
    if (place === undefined) continue
    joined.push(joinAdded(own.slice(from, to).filter(isNew), other.slice(start, place).filter(isNew)))
    joined.push(own.slice(to, to + 1))
    ;[from, start] = [to + 1, place + 1]
  }
  return joined.flat()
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

function versionOf(earlier: Lines, lines: Lines, markOf: MarkOf): Version {
  const places = placesOf(earlier, lines.map(markOf))
  const blank = markOf('')
  const isOther = (line: string, index: number) => (line === blank) !== (lines[start + index] === '')
  const standing: Standing[] = []
  const added: Lines[] = []
  let [from, start] = [0, 0]
  for (let to = 0; to <= earlier.length; to++) {
    const end = to < earlier.length ? places[to] : lines.length
    if (end === undefined) continue
    const isUnclear = to - from !== end - start || earlier.slice(from, to).some(isOther)
    // Changed lines take the place of the earlier ones in turn, and what is left over was added.
    for (; from < to; from++) {
      added[from] ??= []
      standing[from] = { lines: lines.slice(start, Math.min(start + 1, end)), isChanged: true, isUnclear }
      start = Math.min(start + 1, end)
    }
    added[to] = lines.slice(start, end)
    standing[to] = { lines: lines.slice(end, end + 1), isChanged: false, isUnclear: false }
    ;[from, start] = [to + 1, end + 1]
  }
  return { standing, added }
}

/** Where each earlier line is in the later ones. */
export function placesOf(earlier: Lines, later: Lines): (number | undefined)[] {
  const places: (number | undefined)[] = earlier.map(() => undefined)
  const parts = [{ from: 0, to: earlier.length, start: 0, end: later.length }]
  for (let part = parts.pop(); part; part = parts.pop()) {
    let { from, to, start, end } = part
    while (from < to && start < end && earlier[from] === later[start]) places[from++] = start++
    while (from < to && start < end && earlier[to - 1] === later[end - 1]) places[--to] = --end
    const rest = [earlier.slice(from, to), later.slice(start, end)] as const
    const singles = fixedPoints(...(rest.map(placesOfSingles) as [Places, Places]))
    const fixed = singles.length > 0 ? singles : fixedPoints(...(rest.map(placesInTurn) as [Places, Places]))
    if (fixed.length === 0) continue
    const [firstFrom, firstStart] = [from, start]
    for (const [place, laterPlace] of [...fixed, [to - from, end - start] as const]) {
      parts.push({ from, to: firstFrom + place, start, end: firstStart + laterPlace })
      ;[from, start] = [firstFrom + place, firstStart + laterPlace]
    }
  }
  return places
}

/** The longest row of what is in both in the same order. */
function fixedPoints(earlier: Places, later: Places): (readonly [number, number])[] {
  interface Point {
    readonly places: readonly [number, number]
    readonly before: Point | undefined
  }
  /** For each length the row that ends earliest. */
  const rows: Point[] = []
  for (const [line, place] of earlier) {
    const laterPlace = later.get(line)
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

function placesOfSingles(lines: Lines): Places {
  const places = new Map<string, number>()
  const repeated = new Set<string>()
  for (const [place, line] of lines.entries()) {
    if (places.has(line)) repeated.add(line)
    places.set(line, place)
  }
  for (const line of repeated) places.delete(line)
  return places
}

/** Of lines that are there several times, each is one of its own. */
function placesInTurn(lines: Lines): Places {
  const counts = new Map<string, number>()
  return new Map(
    lines.map((line, place) => {
      const count = counts.get(line) ?? 0
      counts.set(line, count + 1)
      return [`${count} ${line}`, place]
    }),
  )
}
