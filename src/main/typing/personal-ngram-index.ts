import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning } from '../../shared/typing/applications.ts'
import { PersonalNgramModel } from '../../shared/typing/personal/ngram-model.ts'
import { getDatabase, isDatabaseOpen, onDatabaseStale } from '../data/database.ts'
import { personalPhrases, typingSamples } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'
import { takeShortTurns } from '../system/short-turns.ts'

const MOST_PHRASE_WEIGHT = 3

const log = getLogger('PersonalNgramIndex')

/** The n-gram model of the open account's texts. */
class PersonalNgramIndex {
  #model: PersonalNgramModel | null = null
  #isReady = false

  constructor() {
    onDatabaseStale(() => this.invalidate())
  }

  /** Null until it is built; the first question begins that. */
  model(): PersonalNgramModel | null {
    if (!this.#model && isDatabaseOpen()) {
      this.#model = new PersonalNgramModel()
      void this.#build(this.#model)
    }
    return this.#isReady ? this.#model : null
  }

  /** For a text that was just stored. */
  add(text: string): void {
    this.#model?.addText(text)
  }

  invalidate(): void {
    this.#model = null
    this.#isReady = false
  }

  async #build(model: PersonalNgramModel): Promise<void> {
    const startedAt = Date.now()
    // A month of writing takes a noticeable time.
    const giveWay = takeShortTurns()
    try {
      for (const { text, weight, appName } of readTexts()) {
        if (weight > 0 && !isAppScopedLearning(appName)) model.addText(text, weight)
        await giveWay()
        if (this.#model !== model) return
      }
      this.#isReady = true
      log.info(`개인 n-gram 생성: 표본 ${model.textCount}개 (${Date.now() - startedAt}ms)`)
    } catch (thrown) {
      if (this.#model === model) this.invalidate()
      log.warn(`개인 n-gram 생성 실패: ${causeOf(thrown)}`)
    }
  }
}

function readTexts(): { text: string; weight: number; appName: string | null }[] {
  const { phrase, count, appName } = personalPhrases
  const phrases = getDatabase().select({ text: phrase, count, appName }).from(personalPhrases).all()
  const { text } = typingSamples
  const samples = getDatabase().select({ text, appName: typingSamples.appName }).from(typingSamples).all()
  return [
    ...phrases.map((entry) => ({ ...entry, weight: Math.min(entry.count - 1, MOST_PHRASE_WEIGHT) })),
    ...samples.map((sample) => ({ ...sample, weight: 1 })),
  ]
}

let index: PersonalNgramIndex | undefined

export function getPersonalNgramIndex(): PersonalNgramIndex {
  index ??= new PersonalNgramIndex()
  return index
}
