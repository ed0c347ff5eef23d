import { isUnspaced } from '../../shared/knowledge/search-words.ts'
import type { EmbeddedKind } from './embeddings.ts'
import { ENGLISH_EXAMPLES, type Example, KOREAN_EXAMPLES, OTHER_EXAMPLES } from './example-texts.ts'
import { unitVector } from './vectors.ts'

/** Else the model tells related texts of these languages from others no better than by chance. */
const LEAST_SPREADS_APART = 2

/**
 * What a model's similarities mean: 0.7 is close for one and says nothing from another. Found out once for each
 * model, with texts of which it is known whether they belong together.
 */
export interface ModelScale {
  /** What all questions, and all passages, have in common for the model tells nothing about any of them. */
  questionCentre: number[]
  passageCentre: number[]
  /** Where neither text, one or both are written without blanks: words and languages set them apart. */
  ranges: [Range, Range, Range]
}

interface Range {
  unrelated: number
  related: number
  canTell: boolean
}

interface ComparedText {
  text: string
  vector: ArrayLike<number>
}

type EmbedAll = (texts: string[], kind: EmbeddedKind) => Promise<number[][]>

interface Pair {
  question: Float32Array
  passage: Float32Array
}

export async function measureScale(embedAll: EmbedAll): Promise<ModelScale> {
  const embedPairs = async (examples: readonly Example[]): Promise<Pair[]> => {
    const questions = examples.map(({ question }) => question)
    const passages = examples.map(({ passage }) => passage)
    const questionVectors = await embedAll(questions, 'question')
    const passageVectors = await embedAll(passages, 'passage')
    return questionVectors.map((question, index) => ({
      question: unitVector(question),
      passage: unitVector(passageVectors[index] ?? []),
    }))
  }
  const english = await embedPairs(ENGLISH_EXAMPLES)
  const korean = await embedPairs(KOREAN_EXAMPLES)
  const others = await embedPairs(OTHER_EXAMPLES)

  const all = [...english, ...korean, ...others]
  const questionCentre = centreOf(all.map(({ question }) => question))
  const passageCentre = centreOf(all.map(({ passage }) => passage))
  const likenesses = (asking: Pair[], answering: Pair[]) =>
    asking.map(({ question }) =>
      answering.map(({ passage }) => likenessOf(question, questionCentre, passage, passageCentre)),
    )
  const rangeOf = (...tables: number[][][]): Range => {
    const related = tables.flatMap((table) => table.map((row, index) => row[index] as number))
    const unrelated = tables.flatMap((table) => table.flatMap((row, index) => row.toSpliced(index, 1)))
    const [low, high] = [mean(unrelated), mean(related)]
    const spread = Math.sqrt(mean(unrelated.map((likeness) => (likeness - low) ** 2)))
    return { unrelated: low, related: high, canTell: high - low > LEAST_SPREADS_APART * spread }
  }
  return {
    questionCentre,
    passageCentre,
    ranges: [
      rangeOf(likenesses(english, english)),
      rangeOf(likenesses(english, korean), likenesses(korean, english)),
      rangeOf(likenesses(korean, korean)),
    ],
  }
}

/** Else what the model finds closest to a text is there by chance. */
export function knowsLanguage({ ranges }: ModelScale, text: string): boolean {
  return ranges[isUnspaced(text) ? 2 : 0].canTell
}

/** About 0 for texts that have nothing to do with each other, about 1 for a question and its answer. */
export function closenessOf(scale: ModelScale, question: ComparedText, passage: ComparedText): number | undefined {
  const { questionCentre, passageCentre, ranges } = scale
  const { unrelated, related, canTell } = ranges[
    Number(isUnspaced(question.text)) + Number(isUnspaced(passage.text))
  ] as Range
  if (!canTell || passage.vector.length !== passageCentre.length) return undefined
  const likeness = likenessOf(question.vector, questionCentre, unitVector(passage.vector), passageCentre)
  return (likeness - unrelated) / (related - unrelated)
}

/** The cosine of the angle between two vectors, seen from their centres. */
function likenessOf(
  one: ArrayLike<number>,
  oneCentre: readonly number[],
  other: ArrayLike<number>,
  otherCentre: readonly number[],
): number {
  let product = 0
  let squares = 0
  let otherSquares = 0
  for (let index = 0; index < oneCentre.length; index++) {
    const value = (one[index] as number) - (oneCentre[index] as number)
    const otherValue = (other[index] as number) - (otherCentre[index] as number)
    product += value * otherValue
    squares += value * value
    otherSquares += otherValue * otherValue
  }
  return product / (Math.sqrt(squares * otherSquares) || 1)
}

function centreOf(vectors: readonly Float32Array[]): number[] {
  const sums = Array.from(vectors[0] ?? [], () => 0)
  for (const vector of vectors) {
    for (let index = 0; index < sums.length; index++) sums[index] = (sums[index] as number) + (vector[index] as number)
  }
  return sums.map((sum) => sum / vectors.length)
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length
}
