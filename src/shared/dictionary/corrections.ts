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
  const corrected = replaceTerms(text, heard, (found, { id, word }) => {
    if (isOtherWord(found, word)) return found
    matchedIds.add(id)
    return word
  })
  return { text: corrected, matchedIds: [...matchedIds] }
}

/** Who is called Weiß or Will still says "ich weiß" and "I will": of such names a small letter tells the everyday word. */
const NAMES_AND_WORDS = new Set(
  [
    'art bill black brown chase dean drew faith frank grace grant green hope joy king long mark may miles pat rich rob rose sue white will young',
    'braun frei früh groß grün hell jung klein kühn kurz lang reich rot schwarz stark weiß wild',
    'blanc bon grand gros noir petit roux',
    'blanco bravo bueno delgado leal moreno rubio',
    'branco pinto prudente',
    'белый вера лев любовь надежда роман',
  ].flatMap((names) => names.split(' ')),
)

const isOtherWord = (found: string, word: string) => found === word.toLowerCase() && NAMES_AND_WORDS.has(found)

function variantsOf(pronunciation: string, canonical: string): string[] {
  const variants = [pronunciation, ...pronunciation.split(/[,/;]+/)]
    .map((variant) => variant.trim())
    .filter((variant) => variant && variant.toLowerCase() !== canonical.toLowerCase())
  return [...new Set(variants)]
}
