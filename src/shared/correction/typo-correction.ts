/** What tells that the words were wrong. */
export type TypoSource = 'layout' | 'dictionary' | 'vocabulary' | 'jamo' | 'model'

/** A part of the text before the caret and what replaces it. */
export interface TypoCorrection {
  /** In UTF-16 code units from the start of the text; the end is exclusive. */
  start: number
  end: number
  from: string
  to: string
  source: TypoSource
}

export function mergeTypoCorrections(
  primary: readonly TypoCorrection[],
  secondary: readonly TypoCorrection[],
): TypoCorrection[] {
  const taken = [...primary]
  for (const correction of secondary) {
    if (!taken.some(({ start, end }) => start < correction.end && correction.start < end)) taken.push(correction)
  }
  return taken.sort((a, b) => a.start - b.start)
}
