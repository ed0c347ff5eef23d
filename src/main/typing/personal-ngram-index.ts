import { asc, gt, type SQL, sql } from 'drizzle-orm'
import { causeOf } from '../../shared/errors.ts'
import { isAppScopedLearning } from '../../shared/typing/applications.ts'
import { PersonalNgramModel } from '../../shared/typing/personal/ngram-model.ts'
import { getDatabase, isDatabaseOpen, onDatabaseStale } from '../data/database.ts'
import { personalPhrases, typingSamples } from '../data/tables.ts'
import { getLogger } from '../system/logger.ts'

/** How long the build may hold up everything else at a time. */
const SLICE_MS = 4
const ROWS_READ = 100
const MOST_PHRASE_WEIGHT = 3

const log = getLogger('PersonalNgramIndex')

/**
 * The n-gram model of the open account's texts. It is built in slices between which keys and windows get
 * their turn: a month of writing takes a noticeable time.
 */
class PersonalNgramIndex {
  #model: PersonalNgramModel | null = null
  #build: { steps: Iterator<void>; startedAt: number; model: PersonalNgramModel } | null = null

  constructor() {
    onDatabaseStale(() => this.invalidate())
  }

  /** Null until it is built; the first question begins that, and answers at once where there is little to read. */
  model(): PersonalNgramModel | null {
    if (!this.#model && !this.#build && isDatabaseOpen()) {
      const model = new PersonalNgramModel()
      this.#build = { steps: readTexts(model), startedAt: Date.now(), model }
      this.#continue()
    }
    return this.#model
  }

  /** For a text that was just stored; a build that is under way still comes to it. */
  add(text: string): void {
    this.#model?.addText(text)
  }

  invalidate(): void {
    this.#model = null
    this.#build = null
  }

  #continue(): void {
    const build = this.#build
    if (!build) return
    const until = performance.now() + SLICE_MS
    try {
      while (performance.now() < until) {
        if (!build.steps.next().done) continue
        this.#model = build.model
        this.#build = null
        log.info(`개인 n-gram 생성: 표본 ${build.model.textCount}개 (${Date.now() - build.startedAt}ms)`)
        return
      }
    } catch (thrown) {
      this.#build = null
      log.warn(`개인 n-gram 생성 실패: ${causeOf(thrown)}`)
      return
    }
    setImmediate(() => {
      if (this.#build === build) this.#continue()
    })
  }
}

/** The samples last, so that it also comes to those that are stored meanwhile. */
function* readTexts(model: PersonalNgramModel): Generator<void> {
  const { phrase, count } = personalPhrases
  yield* readTable(model, personalPhrases, phrase, sql`min(${count} - 1, ${MOST_PHRASE_WEIGHT})`)
  yield* readTable(model, typingSamples, typingSamples.text, sql`1`)
}

function* readTable(
  model: PersonalNgramModel,
  table: typeof personalPhrases | typeof typingSamples,
  text: typeof personalPhrases.phrase | typeof typingSamples.text,
  weight: SQL,
): Generator<void> {
  const rowId = sql<number>`rowid`
  for (let last: number | undefined = 0; last !== undefined; ) {
    const rows = getDatabase()
      .select({ rowId, text, weight: weight.mapWith(Number), appName: table.appName })
      .from(table)
      .where(gt(rowId, last))
      .orderBy(asc(rowId))
      .limit(ROWS_READ)
      .all()
    for (const row of rows) {
      if (row.weight > 0 && !isAppScopedLearning(row.appName)) model.addText(row.text, row.weight)
      yield
    }
    last = rows.at(-1)?.rowId
  }
}

let index: PersonalNgramIndex | undefined

export function getPersonalNgramIndex(): PersonalNgramIndex {
  index ??= new PersonalNgramIndex()
  return index
}
