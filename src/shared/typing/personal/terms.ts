import { collapseBlanks, SENTENCE_BREAK } from '../text/characters.ts'
import { countLexicalWords, getWordSegmenter } from '../text/lexical-words.ts'

/**
 * Terms are stored with each learned sentence and compared with those of later ones: a change to what
 * counts as a term, or to their order, makes new sentences stop matching old ones.
 */

const MIN_TERM_CHARS = 2
const HANGUL_WORD = /^[\uac00-\ud7a3]+$/
const NEEDS_DICTIONARY = /[\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

/** Compared after stemming. */
const STOPWORDS: ReadonlySet<string> = new Set(
  (
    '그리고 그러나 하지만 그래서 저는 제가 이거 그거 저거 있습니다 합니다 입니다 ' +
    'the and for with that this from have will your you are was were not but'
  ).split(' '),
)

/** Particles and verb endings, longest first. */
const KOREAN_SUFFIXES: readonly string[] = (
  '하겠습니다 했습니다 드립니다 으로부터 ' +
  '합니다 했어요 에서는 에서도 에서의 에게서 로부터 으로는 으로도 이라는 이라고 에게는 한테서 ' +
  '해요 했다 하는 하고 해서 하면 하기 에서 에게 한테 으로 까지 부터 처럼 보다 만큼 이나 이랑 과는 와는 에는 에도 들은 들이 들을 들의 ' +
  '은 는 이 가 을 를 에 의 도 로 만 와 과 랑 들 한 할'
).split(' ')

/** By their last character, because every reading compares thousands of words with them. */
const SUFFIXES_BY_END = Map.groupBy(KOREAN_SUFFIXES, (suffix) => suffix.slice(-1))

/** One for all machines: Korean and English rules sort Hangul and Latin apart. */
const termOrder = new Intl.Collator('ko')

/** A Korean word without one ending; any other as it is. */
export function stemTerm(token: string): string {
  if (!HANGUL_WORD.test(token)) return token
  const suffix = SUFFIXES_BY_END.get(token.slice(-1))?.find(
    (ending) => token.length - ending.length >= MIN_TERM_CHARS && token.endsWith(ending),
  )
  return suffix ? token.slice(0, -suffix.length) : token
}

/** The words that a text is about, the most frequent first. */
export function extractTerms(text: string, limit = 8): string[] {
  const counts = new Map<string, number>()
  for (const term of tokenizeTerms(text).map(stemTerm)) {
    if (term.length >= MIN_TERM_CHARS && !STOPWORDS.has(term)) counts.set(term, (counts.get(term) ?? 0) + 1)
  }
  return [...counts]
    .sort(([a, countA], [b, countB]) => countB - countA || termOrder.compare(a, b))
    .slice(0, limit)
    .map(([term]) => term)
}

function tokenizeTerms(text: string): string[] {
  return text
    .normalize('NFC')
    .toLowerCase()
    .split(/[^\p{L}\p{N}\p{M}]+/u)
    .filter(Boolean)
    .flatMap((piece) => (NEEDS_DICTIONARY.test(piece) ? dictionaryWords(piece) : piece))
}

function dictionaryWords(text: string): string[] {
  const words = [...(getWordSegmenter()?.segment(text) ?? [])].filter(({ isWordLike }) => isWordLike)
  return words.length > 0 ? words.map(({ segment }) => segment) : [text]
}

/** A word as it stands in a text, down to what it is compared by. */
export function normalizeWordStem(word: string): string {
  return stemTerm(
    word
      .normalize('NFC')
      .replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '')
      .toLowerCase(),
  )
}

/** The sentences of a text that say something. */
export function splitSentences(text: string): string[] {
  return text
    .split(SENTENCE_BREAK)
    .map(collapseBlanks)
    .filter((piece) => piece.length >= 4 && countLexicalWords(piece) >= 2)
}

/** Two sentences this much alike are joined in the graph. */
export const SHARES_TERMS_MIN_SIMILARITY = 0.34

export function jaccard(a: Iterable<string>, b: Iterable<string>): number {
  const [own, other] = [setOf(a), setOf(b)]
  let shared = 0
  for (const term of own) if (other.has(term)) shared += 1
  return shared === 0 ? 0 : shared / (own.size + other.size - shared)
}

/** Whoever compares thousands brings them as sets. */
function setOf(terms: Iterable<string>): ReadonlySet<string> {
  return terms instanceof Set ? terms : new Set(terms)
}

/** Each sentence with the one that was written after it. */
export function buildSequenceEdges(sentences: readonly string[]): { from: string; to: string }[] {
  return sentences
    .slice(1)
    .map((to, index) => ({ from: sentences[index] ?? '', to }))
    .filter(({ from, to }) => from !== to)
}
