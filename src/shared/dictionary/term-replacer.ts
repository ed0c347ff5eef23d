interface HeardTerm {
  /** As the user writes it, trimmed. */
  word: string
  /** What a recogniser makes of it; none of them is the word itself. */
  variants: readonly string[]
}

/**
 * Looks for each term's variants and for its own word, and writes what `write` answers. Each term works on
 * the text as the terms before it left it.
 */
export function replaceTerms<Term extends HeardTerm>(
  text: string,
  terms: Iterable<Term>,
  write: (found: string, term: Term, isVariant: boolean) => string,
): string {
  let replaced = text
  // Rules most terms out before their patterns are made, which costs half a second for thousands of them.
  let folded = text.toUpperCase()
  for (const term of terms) {
    const { word, variants } = term
    if (!word) continue
    // Longest first, so that a short variant doesn't break up a longer one.
    for (const heard of [...variants.toSorted((one, other) => other.length - one.length), word]) {
      if (!heard || !folded.includes(heard.toUpperCase())) continue
      replaced = replaced.replace(patternOf(word, heard), (found, variant?: string) =>
        write(found, term, heard !== word && variant !== undefined),
      )
      folded = replaced.toUpperCase()
    }
  }
  return replaced
}

/**
 * The variant, or the word where that is already written. Of two that begin together the longer one is
 * meant: 민수 must not double 김민수, while "react js" is one whole way of hearing React.
 */
function patternOf(word: string, heard: string): RegExp {
  if (heard === word) return buildTokenRegex(word)
  const sources = [`(${sourceOf(heard)})`, sourceOf(word)]
  return new RegExp((heard.length > word.length ? sources : sources.reverse()).join('|'), 'gi')
}

function buildTokenRegex(token: string): RegExp {
  return new RegExp(sourceOf(token), 'gi')
}

/** Latin with its accents, Greek and Cyrillic. */
const LETTERS = 'a-z\\d\\u00c0-\\u024f\\u0370-\\u052f\\u1e00-\\u1fff'
const BEGINS_WITH_LETTER = new RegExp(`^[${LETTERS}]`, 'i')
const ENDS_WITH_LETTER = new RegExp(`[${LETTERS}]$`, 'i')

/**
 * A word never matches inside another; Korean ones have their endings behind them. No `u` flag: with it, foreign
 * letters such as the Kelvin sign would match ASCII ones.
 */
function sourceOf(token: string): string {
  const start = BEGINS_WITH_LETTER.test(token) ? `(?<![${LETTERS}])` : /^[가-힣]/.test(token) ? '(?<![가-힣])' : ''
  const end = ENDS_WITH_LETTER.test(token) ? `(?![${LETTERS}])` : ''
  return start + token.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&') + end
}
