import { isUnspaced } from '../../shared/knowledge/search-words.ts'
import type { EmbeddedKind } from './embeddings.ts'
import { ENGLISH_EXAMPLES, type Example, KOREAN_EXAMPLES, OTHER_EXAMPLES } from './example-texts.ts'
import { unitVector } from './vectors.ts'

/** Less is left of what other directions make up. */
const SHORTEST_DIRECTION = 1e-3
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
  /** Directions in which texts differ by their language: else an answer in another one is further away than all in the same. */
  languages: number[][]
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
  const byLanguage = [english, korean, ...Map.groupBy(others, (_, index) => Math.floor(index / 2)).values()]
  const ofLanguages = byLanguage.map((pairs) =>
    centreOf(pairs.flatMap(({ question, passage }) => [from(questionCentre, question), from(passageCentre, passage)])),
  )
  const view = { questionCentre, passageCentre, languages: directionsOf(ofLanguages) }
  const matterOf = ({ question, passage }: Pair): Pair => ({
    question: matterOfQuestion(view, question),
    passage: matterOfPassage(view, passage),
  })
  const [inEnglish, inKorean] = [english.map(matterOf), korean.map(matterOf)]
  const likenesses = (asking: Pair[], answering: Pair[]) =>
    asking.map(({ question }) => answering.map(({ passage }) => productOf(question, passage)))
  const rangeOf = (...tables: number[][][]): Range => {
    const related = tables.flatMap((table) => table.map((row, index) => row[index] as number))
    const unrelated = tables.flatMap((table) => table.flatMap((row, index) => row.toSpliced(index, 1)))
    const [low, high] = [mean(unrelated), mean(related)]
    const spread = Math.sqrt(mean(unrelated.map((likeness) => (likeness - low) ** 2)))
    // Without what the texts of each language have in common, these differ more than others: it was taken from them.
    const offset = Math.min(0, low)
    return { unrelated: low - offset, related: high - offset, canTell: high - low > LEAST_SPREADS_APART * spread }
  }
  return {
    ...view,
    ranges: [
      rangeOf(likenesses(inEnglish, inEnglish)),
      rangeOf(likenesses(inEnglish, inKorean), likenesses(inKorean, inEnglish)),
      rangeOf(likenesses(inKorean, inKorean)),
    ],
  }
}

/** Else what the model finds closest to a text is there by chance. */
export function knowsLanguage({ ranges }: ModelScale, text: string): boolean {
  return ranges[isUnspaced(text) ? 2 : 0].canTell
}

/** About 0 for texts that have nothing to do with each other, about 1 for a question and its answer. */
export function closenessOf(scale: ModelScale, question: ComparedText, passage: ComparedText): number | undefined {
  const { unrelated, related, canTell } = scale.ranges[
    Number(isUnspaced(question.text)) + Number(isUnspaced(passage.text))
  ] as Range
  if (!canTell || passage.vector.length !== scale.passageCentre.length) return undefined
  const likeness = productOf(
    matterOfQuestion(scale, question.vector),
    matterOfPassage(scale, unitVector(passage.vector)),
  )
  return (likeness - unrelated) / (related - unrelated)
}

type View = Pick<ModelScale, 'questionCentre' | 'passageCentre' | 'languages'>

/** What a question is about, in whatever language: a vector of length 1. */
export function matterOfQuestion({ questionCentre, languages }: View, vector: ArrayLike<number>): Float32Array {
  return unitVector(without(languages, from(questionCentre, vector)))
}

function matterOfPassage({ passageCentre, languages }: View, vector: ArrayLike<number>): Float32Array {
  return unitVector(without(languages, from(passageCentre, vector)))
}

const from = (centre: readonly number[], vector: ArrayLike<number>) => less(vector, 1, centre)

function without(directions: readonly number[][], vector: ArrayLike<number>): ArrayLike<number> {
  return directions.reduce((left, direction) => less(left, productOf(left, direction), direction), vector)
}

function less(vector: ArrayLike<number>, share: number, other: readonly number[]): Float32Array {
  const left = new Float32Array(vector)
  for (let index = 0; index < left.length; index++) {
    left[index] = (left[index] as number) - share * (other[index] as number)
  }
  return left
}

/** At right angles to each other, and of length 1. */
function directionsOf(vectors: readonly number[][]): number[][] {
  const directions: number[][] = []
  for (const vector of vectors) {
    const left = without(directions, vector)
    if (Math.sqrt(productOf(left, left)) > SHORTEST_DIRECTION) directions.push([...unitVector(left)])
  }
  return directions
}

function productOf(one: ArrayLike<number>, other: ArrayLike<number>): number {
  let product = 0
  for (let index = 0; index < one.length; index++) product += (one[index] as number) * (other[index] as number)
  return product
}

function centreOf(vectors: readonly ArrayLike<number>[]): number[] {
  const sums = Array.from(vectors[0] ?? [], () => 0)
  for (const vector of vectors) {
    for (let index = 0; index < sums.length; index++) sums[index] = (sums[index] as number) + (vector[index] as number)
  }
  return sums.map((sum) => sum / vectors.length)
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length
}
