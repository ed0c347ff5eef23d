export interface CorrectionTerm {
  id: string
  word: string
  pronunciation: string | null
}

export interface CorrectedText {
  text: string
  /** In the order of the terms. */
  matchedIds: string[]
}

/**
 * Writes the user's terms as the user writes them, where the recogniser heard something like them. Each
 * term works on the text as the terms before it left it.
 */
export function correctTerms(text: string, terms: Iterable<CorrectionTerm>): CorrectedText {
  const matchedIds: string[] = []
  let corrected = text
  // Rules most terms out before their patterns are made, which costs half a second for thousands of them.
  let folded = text.toUpperCase()
  for (const { id, word, pronunciation } of terms) {
    const canonical = word.trim()
    if (!canonical) continue
    let matched = false
    const rewrite = () => {
      matched = true
      return canonical
    }
    for (const heard of [...variantsOf(pronunciation ?? '', canonical), canonical]) {
      if (!folded.includes(heard.toUpperCase())) continue
      // The word itself matches first: a variant that is a part of it, as 민수 is of 김민수, must not double it.
      corrected = corrected.replace(patternOf(canonical, heard), rewrite)
      folded = corrected.toUpperCase()
    }
    if (matched) matchedIds.push(id)
  }
  return { text: corrected, matchedIds }
}

/** Longest first, so that a short variant doesn't break up a longer one. */
function variantsOf(pronunciation: string, canonical: string): string[] {
  if (!pronunciation.trim()) return []
  const variants = [pronunciation, ...pronunciation.split(/[,/;]+/)]
    .map((variant) => variant.trim())
    .filter((variant) => variant && variant.toLowerCase() !== canonical.toLowerCase())
  return [...new Set(variants)].sort((one, other) => other.length - one.length)
}

/**
 * A word of ASCII letters never matches inside another; Hangul does, because particles follow it without a
 * gap. No `u` flag: with it, foreign letters such as the Kelvin sign would match ASCII ones.
 */
function patternOf(...tokens: string[]): RegExp {
  const sources = tokens.map((token) => {
    const start = /^[a-z\d]/i.test(token) ? '(?<![a-z\\d])' : ''
    const end = /[a-z\d]$/i.test(token) ? '(?![a-z\\d])' : ''
    return start + token.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&') + end
  })
  return new RegExp(sources.join('|'), 'gi')
}
