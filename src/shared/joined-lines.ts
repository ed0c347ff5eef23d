/** Each more doubles the texts to try. */
const MOST_DIFFERENCES = 10
/** What the comparison of two long texts may take up. */
const MOST_PAIRS = 10_000_000

type Lines = readonly string[]
type Piece = readonly [own: Lines, other: Lines]

/**
 * Joins two versions of a text that were changed apart, nothing where both changed the same lines. The text from
 * before need not be there, only known when seen: each of its lines is one version's or the other's, unless both only
 * added some.
 */
export function joinLines(own: string, other: string, isEarlier: (text: string) => boolean): string | undefined {
  if (isEarlier(other)) return own
  const pieces = piecesOf(own.split('\n'), other.split('\n'))
  const withoutAdded = pieces.flatMap(([own, other]) => (own === other ? own : []))
  if (isEarlier(withoutAdded.join('\n'))) {
    return pieces.flatMap(([own, other]) => (own === other ? own : [...other, ...own])).join('\n')
  }

  const oneByOne = (fillsUp: 'start' | 'end') => pieces.flatMap((piece) => singleLines(piece, fillsUp))
  return (
    joinPieces(pieces, isEarlier) ?? joinPieces(oneByOne('end'), isEarlier) ?? joinPieces(oneByOne('start'), isEarlier)
  )
}

function joinPieces(pieces: readonly Piece[], isEarlier: (text: string) => boolean): string | undefined {
  const places = pieces.flatMap(([own, other], place) => (own === other ? [] : place))
  if (places.length > MOST_DIFFERENCES) return undefined
  for (let choice = 0; choice < 2 ** places.length; choice++) {
    const others = new Set(places.filter((_, bit) => (choice >> bit) & 1))
    const take = (isOther: (place: number) => boolean) =>
      pieces.flatMap(([own, other], place) => (isOther(place) ? other : own)).join('\n')
    // Where the earlier text was the other version's, the change is this one's.
    if (isEarlier(take((place) => others.has(place)))) return take((place) => !others.has(place))
  }
  return undefined
}

/** The lines that both have are one piece each, the same twice. */
function piecesOf(own: Lines, other: Lines): Piece[] {
  if (own.length * other.length > MOST_PAIRS) return [[own, other]]
  const width = other.length + 1
  /** How many lines the two have in common from a place in each to their ends. */
  const common = new Uint16Array((own.length + 1) * width)
  const at = (i: number, j: number) => common[i * width + j] ?? 0
  for (let i = own.length - 1; i >= 0; i--) {
    for (let j = other.length - 1; j >= 0; j--) {
      common[i * width + j] = own[i] === other[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1))
    }
  }
  const pieces: Piece[] = []
  let [i, j] = [0, 0]
  while (i < own.length || j < other.length) {
    const [fromOwn, fromOther] = [i, j]
    while ((i < own.length || j < other.length) && !(i < own.length && own[i] === other[j])) {
      if (j >= other.length || (i < own.length && at(i + 1, j) >= at(i, j + 1))) i++
      else j++
    }
    if (i > fromOwn || j > fromOther) pieces.push([own.slice(fromOwn, i), other.slice(fromOther, j)])
    if (i < own.length) {
      const same = [own[i] ?? '']
      pieces.push([same, same])
      i++
      j++
    }
  }
  return pieces
}

/** Beside a line that one version changed the other may have added some, before or after it. */
function singleLines([own, other]: Piece, fillsUp: 'start' | 'end'): Piece[] {
  if (own === other) return [[own, other]]
  const length = Math.max(own.length, other.length)
  const at = (lines: Lines, index: number) => {
    const place = fillsUp === 'end' ? index : index - (length - lines.length)
    return lines.slice(Math.max(0, place), Math.max(0, place + 1))
  }
  return Array.from({ length }, (_, index) => [at(own, index), at(other, index)])
}
