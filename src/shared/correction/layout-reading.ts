/**
 * What else must speak for it that a word was typed in the wrong keyboard mode: nothing, no English word before it,
 * Korean around, one word beside it that was certainly typed so or, where the word makes sense as it is, more than
 * that.
 */
export type Certainty = 'certain' | 'outside-english' | 'among-korean' | 'beside-slip' | 'among-slips'

/** What the keys of a word write in the other keyboard mode. */
export interface LayoutReading {
  text: string
  certainty: Certainty
  /** It is a word, and what was typed is none: two of them in a row are no accident. */
  isWord?: boolean
  /** What a slip in these keys probably hides, when no neighbour shows that they were meant. */
  repaired?: string
}
