import { replaceTerms } from './term-replacer.ts'

interface CorrectionTerm {
  id: string
  word: string
  pronunciation: string | null
}

export interface CorrectedText {
  text: string
  /** In the order of the terms. */
  matchedIds: string[]
}

/** Writes the user's terms as the user writes them, letter case included, where the recogniser heard them. */
export function correctTerms(text: string, terms: readonly CorrectionTerm[]): CorrectedText {
  const matchedIds = new Set<string>()
  const heard = terms.map(({ id, word, pronunciation }) => {
    const canonical = word.trim()
    return { id, word: canonical, variants: variantsOf(pronunciation ?? '', canonical) }
  })
  const corrected = replaceTerms(text, heard, (_found, { id, word }) => {
    matchedIds.add(id)
    return word
  })
  return { text: corrected, matchedIds: [...matchedIds] }
}

function variantsOf(pronunciation: string, canonical: string): string[] {
  const variants = [pronunciation, ...pronunciation.split(/[,/;]+/)]
    .map((variant) => variant.trim())
    .filter((variant) => variant && variant.toLowerCase() !== canonical.toLowerCase())
  return [...new Set(variants)]
}
