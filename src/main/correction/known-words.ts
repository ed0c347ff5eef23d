import { buildVocabulary } from '../../shared/correction/vocabulary.ts'
import { tokenizeWords } from '../../shared/hangul/words.ts'

interface TypoVocabulary {
  at: number
  latin: ReadonlyMap<string, number>
  /** Words of any script that the user writes again and again. */
  known: ReadonlySet<string>
}

const VOCABULARY_TTL_MS = 60_000
const KNOWN_COUNT = 3

/** What the user's own phrases say about spelling, read at most once a minute. */
export class KnownWords {
  readonly #recentTexts: () => { text: string; count: number }[]
  #vocabulary: TypoVocabulary | null = null

  constructor(recentTexts: () => { text: string; count: number }[]) {
    this.#recentTexts = recentTexts
  }

  get(): TypoVocabulary {
    const now = Date.now()
    if (this.#vocabulary && now - this.#vocabulary.at < VOCABULARY_TTL_MS) return this.#vocabulary
    const texts = this.#read()
    const counts = new Map<string, number>()
    for (const { text, count } of texts) {
      for (const token of tokenizeWords(text)) {
        const word = token.text.toLowerCase()
        counts.set(word, (counts.get(word) ?? 0) + Math.max(1, count))
      }
    }
    const known = new Set([...counts].filter(([, count]) => count >= KNOWN_COUNT).map(([word]) => word))
    this.#vocabulary = { at: now, latin: buildVocabulary(texts), known }
    return this.#vocabulary
  }

  #read(): { text: string; count: number }[] {
    try {
      return this.#recentTexts()
    } catch {
      return []
    }
  }
}
