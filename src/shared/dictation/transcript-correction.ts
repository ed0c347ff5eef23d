import { replaceTerms } from '../dictionary/term-replacer.ts'
import { editDistance, tokenizeWords } from '../hangul/words.ts'
import {
  DICTIONARY_COUNT,
  type DictionaryTerm,
  splitGlossaryVariants,
  type TranscriptGlossary,
} from './transcript-glossary.ts'

interface TermCorrection {
  from: string
  to: string
  source: 'dictionary' | 'learned'
}

export interface TranscriptCorrection {
  text: string
  corrections: TermCorrection[]
}

interface VocabularyCandidate {
  word: string
  count: number
  lower: string
  /** The code points of `lower`. */
  chars: string[]
}

interface VocabularyIndex {
  byLength: Map<number, VocabularyCandidate[]>
  known: Set<string>
}

/** Only these are ever corrected by their spelling; Hangul words resemble one another too much. */
const IDENTIFIER_TOKEN = /^[A-Za-z][A-Za-z0-9]{3,}$/

/** Writes the dictionary's words where one of their variants was heard; the words themselves stay as they are. */
export function replaceDictionaryTerms(
  text: string,
  entries: readonly DictionaryTerm[],
): { text: string; changes: TermCorrection[] } {
  const changes = new Map<string, TermCorrection>()
  const terms = entries.map(({ word, pronunciation }) => {
    const canonical = word.trim()
    return { word: canonical, variants: splitGlossaryVariants(pronunciation, canonical) }
  })
  const corrected = replaceTerms(text, terms, (found, { word }, isVariant) => {
    if (!isVariant) return found
    changes.set(`${found}\n${word}`, { from: found, to: word, source: 'dictionary' })
    return word
  })
  return { text: corrected, changes: [...changes.values()] }
}

/** The most frequent identifier that is one slip away; none where two are equally frequent. */
function bestCandidate(token: string, index: VocabularyIndex): VocabularyCandidate | undefined {
  const lower = token.toLowerCase()
  const chars = [...lower]
  let best: VocabularyCandidate | undefined
  let isTied = false
  for (const length of [chars.length - 1, chars.length, chars.length + 1]) {
    for (const candidate of index.byLength.get(length) ?? []) {
      if (best && candidate.count < best.count) continue
      if (candidate.lower === lower || editDistance(candidate.chars, chars) > 1) continue
      isTied = candidate.count === best?.count
      best = candidate
    }
  }
  return isTied ? undefined : best
}

/**
 * Mends identifiers that the user often writes and the recogniser missed by one letter. A word that others write
 * too was meant, however often the user writes one that resembles it.
 */
export function correctLearnedTerms(
  text: string,
  glossary: TranscriptGlossary,
  mayBeWord: (word: string) => boolean,
): TranscriptCorrection {
  const corrections: TermCorrection[] = []
  const index = buildVocabularyIndex(glossary)
  if (!text || index.known.size === 0) return { text, corrections }
  const found = new Map<string, VocabularyCandidate | undefined>()
  let corrected = ''
  let copied = 0
  for (const { text: token, start, end } of tokenizeWords(text)) {
    if (!IDENTIFIER_TOKEN.test(token) || index.known.has(token.toLowerCase())) continue
    if (!found.has(token)) found.set(token, bestCandidate(token, index))
    const candidate = found.get(token)
    if (!candidate || isOtherName(token, candidate) || mayBeWord(token)) continue
    corrected += text.slice(copied, start) + candidate.word
    copied = end
    corrections.push({ from: token, to: candidate.word, source: 'learned' })
  }
  return { text: corrected + text.slice(copied), corrections }
}

/** Names are no slips of one another, unless the user put one into the dictionary: Johansen and Johanson. */
function isOtherName(token: string, { word, count }: VocabularyCandidate): boolean {
  return count < DICTIONARY_COUNT && /^[A-Z][a-z]+$/.test(token) && /^[A-Z]?[a-z]+$/.test(word)
}

const indexes = new WeakMap<TranscriptGlossary, VocabularyIndex>()

/** Made once for each glossary. */
function buildVocabularyIndex(glossary: TranscriptGlossary): VocabularyIndex {
  const known = indexes.get(glossary)
  if (known) return known
  const index: VocabularyIndex = { byLength: new Map(), known: new Set() }
  for (const [lower, count] of glossary.vocabulary) {
    if (!IDENTIFIER_TOKEN.test(lower)) continue
    const chars = [...lower]
    const candidate = { word: glossary.canonical.get(lower) ?? lower, count, lower, chars }
    index.known.add(lower)
    index.byLength.set(chars.length, [...(index.byLength.get(chars.length) ?? []), candidate])
  }
  indexes.set(glossary, index)
  return index
}
