import { collapseBlanks } from '../text/characters.ts'
import { detectSentenceRegister } from '../text/writing-context.ts'
import { extractTerms } from './terms.ts'

export interface PersonalizationContext {
  /** The text before the caret. */
  prefix: string
  continuationHints?: readonly string[]
  followUpHints?: readonly string[]
  relatedHints?: readonly string[]
  phraseHints?: readonly string[]
}

const MOST_SHARED_TERMS = 5

/** How well a suggestion fits what the user has written before, and how formally they write now. */
export function scoreCandidatePersonalization(candidate: string, context: PersonalizationContext): number {
  const text = collapseBlanks(candidate)
  if (!text) return 0
  const { continuationHints = [], followUpHints = [], relatedHints = [], phraseHints = [] } = context
  const terms = new Set(extractTerms(text, 10))
  const sharedWith = (hints: readonly string[]) => {
    const shared = hints.flatMap((hint) => extractTerms(hint)).filter((term) => terms.has(term)).length
    return Math.min(MOST_SHARED_TERMS, shared)
  }
  return (
    (continuationHints.some((hint) => isSameBeginning(hint, text)) ? 4 : 0) +
    (followUpHints.some((hint) => isSameBeginning(hint, text)) ? 3.5 : 0) +
    1.8 * sharedWith(continuationHints) +
    1.6 * sharedWith(followUpHints) +
    sharedWith(relatedHints) +
    0.8 * sharedWith(phraseHints) +
    registerFit(context.prefix, text)
  )
}

function isSameBeginning(hint: string, candidate: string): boolean {
  const text = collapseBlanks(hint)
  return text !== '' && (text.startsWith(candidate) || candidate.startsWith(text))
}

function registerFit(prefix: string, candidate: string): number {
  const [before, after] = [detectSentenceRegister(prefix), detectSentenceRegister(candidate)]
  if (!before || !after) return 0
  if (before === after) return 0.8
  const isMixed = (before === 'casual' || after === 'casual') && before !== 'plain' && after !== 'plain'
  return isMixed ? -1.5 : 0
}
