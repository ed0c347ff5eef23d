import { ENGLISH_EXAMPLES, KOREAN_EXAMPLES, OTHER_EXAMPLES } from './example-texts.ts'
import { closenessOf, type ModelScale } from './model-scale.ts'
import { isUnspaced, searchWords, tellingWords } from './search-words.ts'

/** All tried with questions that documents answer and others, and with models that have little in common. */
const LEAST_RELEVANCE = 0.42
/** The more passages there are, the closer comes the best that has nothing to do with the question. */
const MORE_FOR_TEN_TIMES = 0.075
const RARE_WORD_WEIGHT = 0.25
/** An answer in another language lacks the words that it would share. */
const TRANSLATED_WORDS = 0.3
/** Where a model can't tell, rare words must do. */
const UNKNOWN_CLOSENESS = 0.35

interface Question {
  text: string
  vector: Float32Array
  /** How much each of its words tells, up to 1. */
  words: ReadonlyMap<string, number>
}

/** Whether one of so many passages has to do with a question: by what both mean, and by the rare words they share. */
export function isRelevant(
  question: Question,
  passage: { text: string; vector: Int8Array },
  passages: number,
  scale: ModelScale,
): boolean {
  const found = new Set(searchWords(passage.text))
  let shared = 0
  for (const [word, weight] of question.words) if (found.has(word)) shared += weight
  const closeness = closenessOf(scale, question, passage)
  const isTranslated = isUnspaced(question.text) !== isUnspaced(passage.text)
  if (isTranslated && closeness !== undefined) shared = Math.max(shared, TRANSLATED_WORDS)
  const relevance = (closeness ?? UNKNOWN_CLOSENESS) + RARE_WORD_WEIGHT * shared
  return relevance >= LEAST_RELEVANCE + MORE_FOR_TEN_TIMES * Math.log10(passages)
}

let wordsOfExamples: ReadonlySet<string>[] | undefined

/**
 * The fewer of all passages have a word, the more it tells. Few passages don't show which words are common: the
 * examples in the question's language, those with which it shares some, count as passages too.
 */
export function weighWords(
  question: string,
  passages: number,
  countPassages: (word: string) => number,
): Map<string, number> {
  const words = tellingWords(question)
  wordsOfExamples ??= [...ENGLISH_EXAMPLES, ...KOREAN_EXAMPLES, ...OTHER_EXAMPLES].map(
    (example) => new Set(searchWords(`${example.question} ${example.passage}`)),
  )
  const ofLanguage = searchWords(question)
  const examples = wordsOfExamples.filter((example) => ofLanguage.some((word) => example.has(word)))
  const all = passages + examples.length + 1
  return new Map(
    words.map((word) => {
      const found = countPassages(word) + examples.filter((example) => example.has(word)).length
      return [word, Math.max(0, Math.log(all / (found + 0.5)) / Math.log(all))]
    }),
  )
}
