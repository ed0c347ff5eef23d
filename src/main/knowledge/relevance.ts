import { isUnspaced, searchWords, tellingWords } from '../../shared/knowledge/search-words.ts'
import { isEveryday, knownLanguageOf } from '../../shared/language/text-language.ts'
import { ENGLISH_EXAMPLES, KOREAN_EXAMPLES, OTHER_EXAMPLES } from './example-texts.ts'
import { closenessOf, type ModelScale } from './model-scale.ts'

/** All tried with questions that documents answer and others, and with models that have little in common. */
const LEAST_RELEVANCE = 0.6
/** Texts in different languages are close by chance more often, and so is one of several searches. */
const LEAST_RELEVANCE_ACROSS_LANGUAGES = 0.7
const RARE_WORD_WEIGHT = 0.25
/** What a question shares with a passage in another language is most often a name. */
const NAME_WEIGHT = 0.5
/** "What should Oskar do?" asks for little else than a name. */
const MOST_OF_QUESTION = 0.7
/** No passage that was only close by chance had more. */
const ENOUGH_OF_QUESTION = 0.3
/** Where a model can't tell, rare words must do. */
const UNKNOWN_CLOSENESS = 0.4
/** Of what a word tells that stands in most sentences of its language, however few passages of that there are. */
const EVERYDAY_SHARE = 0.1
/** Pairs of such letters are parts of Japanese endings, and of most Thai words. */
const OF_ANY_TEXT = /^[\p{Script=Hiragana}\p{Script=Thai}]+$/u

interface Question {
  text: string
  vector: Float32Array
  /** How much each of its words tells, up to 1. */
  words: ReadonlyMap<string, number>
  isTranslated?: boolean | undefined
}

/**
 * Whether a passage has to do with a question: by what both mean and the rare words they share, or because it has what
 * the question's words tell, as one that is asked for by a single word.
 */
export function isRelevant(
  question: Question,
  passage: { text: string; vector: Int8Array },
  scale: ModelScale,
): boolean {
  const { shared, wanted } = compareWords(question.words, passage.text)
  if (shared > 0 && shared >= wanted * MOST_OF_QUESTION) return true
  const closeness = closenessOf(scale, question, passage) ?? UNKNOWN_CLOSENESS
  const isForeign = shared === 0 && isUnspaced(question.text) !== isUnspaced(passage.text)
  const least = question.isTranslated || isForeign ? LEAST_RELEVANCE_ACROSS_LANGUAGES : LEAST_RELEVANCE
  const [asked, told] = [knownLanguageOf(question.text), knownLanguageOf(passage.text)]
  const weight = asked && told && asked !== told ? NAME_WEIGHT : RARE_WORD_WEIGHT
  return closeness + weight * shared >= least
}

/** Whether a passage has so many of a question's words that it surely answers it. */
export function hasWordsOf(question: Question['words'], passage: string): boolean {
  const { shared, wanted } = compareWords(question, passage)
  return shared > 0 && shared >= wanted * ENOUGH_OF_QUESTION
}

function compareWords(question: Question['words'], passage: string): { shared: number; wanted: number } {
  const found = new Set(searchWords(passage))
  let shared = 0
  let wanted = 0
  for (const [word, weight] of question) {
    wanted += weight
    if (found.has(word)) shared += weight
  }
  return { shared, wanted }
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
      const share = OF_ANY_TEXT.test(word) || isEveryday(word) ? EVERYDAY_SHARE : 1
      return [word, share * Math.max(0, Math.log(all / (found + 0.5)) / Math.log(all))]
    }),
  )
}
