/** What the keys of a word write in the other keyboard mode. */
export interface LayoutReading {
  text: string
  /**
   * What speaks for it: the Korean syllables that it makes sense of, or ENOUGH_EVIDENCE for English. It is 0 where the
   * word may be meant as it was typed, or makes no sense in either mode: then its neighbours decide.
   */
  evidence: number
  /** What a slip in these keys probably hides, when no neighbour shows that they were meant. */
  repaired?: string
}

/** So many syllables are no accident. */
export const ENOUGH_EVIDENCE = 3
