import { isWritten } from '../../shared/correction/correction-guard.ts'
import {
  buildModelTypoHints,
  parseModelTypoPairs,
  validateModelCorrections,
} from '../../shared/correction/model-corrections.ts'
import { typoRegionStart } from '../../shared/correction/text-surroundings.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'
import { detectTypos, hasSuspiciousTypo, type TypoDetectionOptions } from '../../shared/correction/typo-detection.ts'
import { buildVocabulary, type Vocabulary } from '../../shared/correction/vocabulary.ts'
import type { WordKnowledge } from '../../shared/correction/word-knowledge.ts'
import { tokenizeWords } from '../../shared/hangul/words.ts'

const KNOWN_COUNT = 3

export interface Examination {
  corrections: TypoCorrection[]
  /** The text looks wrong enough to take more time over it. */
  isSuspicious: boolean
  /** For a model that is asked about the same text. */
  hints: string[]
}

export type ExaminationOptions = Omit<TypoDetectionOptions, 'vocabulary'>

/** The rules with all that they know. They run in a thread of their own, which keeps the dictionaries. */
export class TypoRules {
  readonly #words: WordKnowledge
  /** Of the user's own phrases. */
  #vocabulary: Vocabulary = new Map()
  /** Words of any script that the user writes again and again. */
  #knownWords: ReadonlySet<string> = new Set()

  constructor(words: WordKnowledge) {
    this.#words = words
  }

  learnOwnWords(texts: readonly { text: string; count: number }[]): void {
    const counts = new Map<string, number>()
    for (const { text, count } of texts) {
      for (const { text: word } of tokenizeWords(text.toLowerCase())) {
        counts.set(word, (counts.get(word) ?? 0) + Math.max(1, count))
      }
    }
    this.#vocabulary = buildVocabulary(texts)
    this.#knownWords = new Set([...counts].filter(([, count]) => count >= KNOWN_COUNT).map(([word]) => word))
  }

  examine(prefix: string, options: ExaminationOptions): Examination {
    return {
      corrections: detectTypos(prefix, this.#words, { ...options, vocabulary: this.#vocabulary }),
      isSuspicious: hasSuspiciousTypo(prefix, this.#words),
      hints: buildModelTypoHints(prefix.slice(typoRegionStart(prefix)), this.#words),
    }
  }

  areWritten(words: readonly string[]): boolean[] {
    return words.map((word) => isWritten(word, this.#words))
  }

  readModelAnswer(prefix: string, answer: string, ignoredWords: readonly string[]): TypoCorrection[] {
    const lists = { ignoredWords, knownWords: this.#knownWords }
    return validateModelCorrections(prefix, parseModelTypoPairs(answer), this.#words, lists)
  }
}
