import { setTimeout as delay } from 'node:timers/promises'
import { desc } from 'drizzle-orm'
import {
  correctLearnedTerms,
  replaceDictionaryTerms,
  type TranscriptCorrection,
} from '../../shared/dictation/transcript-correction.ts'
import {
  appendGlossaryHint,
  buildGlossaryPromptSection,
  buildTranscriptGlossary,
  type DictionaryTerm,
  EMPTY_GLOSSARY,
  isGlossaryEmpty,
  type LearnedPhrase,
  TRANSCRIPT_GLOSSARY_LIMITS,
  type TranscriptGlossary,
} from '../../shared/dictation/transcript-glossary.ts'
import { causeOf } from '../../shared/errors.ts'
import { getDatabase, onDatabaseStale } from '../data/database.ts'
import { dictionary, personalPhrases } from '../data/tables.ts'
import { configGet } from '../settings/config-service.ts'
import { getLogger } from '../system/logger.ts'

/** Newly learned phrases reach the glossary after this; a change of the dictionary does at once. */
const GLOSSARY_TTL_MS = 15_000

/** A dictation waits no longer for the dictionaries; what they say counts from the next time on. */
const WORD_CHECK_MS = 400
const MOST_CHECKED_WORDS = 2000

const log = getLogger('TranscriptGlossaryService')

/** Tells of each whether a dictionary of any language has it. */
type WordCheck = (words: string[]) => Promise<boolean[]>

interface GlossarySources {
  listDictionary(): DictionaryTerm[]
  listPhrases(): LearnedPhrase[]
  now?(): number
}

/** The user's own vocabulary, for better recognition and for mending what was recognised. */
export class TranscriptGlossaryService {
  readonly #sources: GlossarySources
  readonly #ttlMs: number
  readonly #checked = new Map<string, boolean>()
  #cached: (Glossaries & { builtAt: number }) | undefined

  constructor(sources: GlossarySources, ttlMs = GLOSSARY_TTL_MS) {
    this.#sources = sources
    this.#ttlMs = ttlMs
  }

  get(): TranscriptGlossary {
    return this.#current().whole
  }

  invalidate(): void {
    this.#cached = undefined
  }

  /** For the chosen recogniser, unless the caller knows that it is the local one. */
  sttHint(base: string, staysHere = configGet('sttProvider') === 'local'): string {
    return appendGlossaryHint(base, this.#glossaryFor(staysHere))
  }

  /** For the chosen language model, unless the caller knows that it is the local one. */
  promptSection(text: string, staysHere = configGet('llmBackend') !== 'online'): string {
    return buildGlossaryPromptSection(this.#glossaryFor(staysHere), text)
  }

  correct(text: string): TranscriptCorrection {
    const glossary = this.get()
    if (!text.trim() || isGlossaryEmpty(glossary)) return { text, corrections: [] }
    const entries = glossary.dictionary.map(({ word, variants }) => ({ word, pronunciation: variants.join(',') }))
    const replaced = replaceDictionaryTerms(text, entries)
    const unchecked = new Set<string>()
    const learned = this.#correctLearned(replaced.text, unchecked)
    void this.#check(unchecked)
    return { text: learned.text, corrections: [...replaced.changes, ...learned.corrections] }
  }

  async correctLearned(text: string): Promise<TranscriptCorrection> {
    const unchecked = new Set<string>()
    const corrected = this.#correctLearned(text, unchecked)
    if (unchecked.size === 0) return corrected
    await Promise.race([this.#check(unchecked), delay(WORD_CHECK_MS, undefined, { ref: false })])
    return this.#correctLearned(text)
  }

  #correctLearned(text: string, unchecked = new Set<string>()): TranscriptCorrection {
    return correctLearnedTerms(text, this.get(), (word) => this.#mayBeWord(word, unchecked))
  }

  /** What no dictionary was asked about yet passes for a word. */
  #mayBeWord(word: string, unchecked: Set<string>): boolean {
    const isWord = this.#checked.get(word)
    if (isWord === undefined) unchecked.add(word)
    return isWord ?? true
  }

  async #check(unchecked: ReadonlySet<string>): Promise<void> {
    if (unchecked.size === 0 || !wordCheck) return
    const words = [...unchecked]
    try {
      const answers = await wordCheck(words)
      if (this.#checked.size > MOST_CHECKED_WORDS) this.#checked.clear()
      for (const [index, word] of words.entries()) this.#checked.set(word, answers[index] ?? true)
    } catch (thrown) {
      log.debug(`No dictionary was there to ask: ${causeOf(thrown)}`)
    }
  }

  /** What was learned from the user's typing is promised to stay on this machine. */
  #glossaryFor(staysHere: boolean): TranscriptGlossary {
    const { whole, dictionaryOnly } = this.#current()
    return staysHere ? whole : dictionaryOnly
  }

  #current(): Glossaries {
    const now = this.#sources.now?.() ?? Date.now()
    if (!this.#cached || now - this.#cached.builtAt >= this.#ttlMs) {
      this.#cached = { ...this.#build(), builtAt: now }
    }
    return this.#cached
  }

  #build(): Glossaries {
    try {
      const dictionary = this.#sources.listDictionary()
      const unchecked = new Set<string>()
      const mayBeWord = (word: string) => this.#mayBeWord(word, unchecked)
      const whole = buildTranscriptGlossary({ dictionary, phrases: this.#sources.listPhrases(), mayBeWord })
      void this.#check(unchecked)
      return { whole, dictionaryOnly: buildTranscriptGlossary({ dictionary }) }
    } catch (thrown) {
      log.warn(`학습 어휘 수집 실패 — 이번 전사는 어휘 없이 진행: ${causeOf(thrown)}`)
      return { whole: EMPTY_GLOSSARY, dictionaryOnly: EMPTY_GLOSSARY }
    }
  }
}

interface Glossaries {
  whole: TranscriptGlossary
  dictionaryOnly: TranscriptGlossary
}

let wordCheck: WordCheck | undefined

/** Start-up fills it in; without it nothing is mended by what was learned. */
export function setWordCheck(check: WordCheck): void {
  wordCheck = check
}

let service: TranscriptGlossaryService | undefined

export function getTranscriptGlossaryService(): TranscriptGlossaryService {
  return service ?? initTranscriptGlossaryService()
}

export function initTranscriptGlossaryService(
  sources: GlossarySources = defaultSources(),
  ttlMs?: number,
): TranscriptGlossaryService {
  service = new TranscriptGlossaryService(sources, ttlMs)
  return service
}

export function invalidateTranscriptGlossary(): void {
  service?.invalidate()
}

// One account's words are no business of the next one's recogniser.
onDatabaseStale(invalidateTranscriptGlossary)

function defaultSources(): GlossarySources {
  return {
    listDictionary: () =>
      orNothing(() =>
        getDatabase()
          .select({ word: dictionary.word, pronunciation: dictionary.pronunciation })
          .from(dictionary)
          .orderBy(desc(dictionary.usageCount))
          .limit(TRANSCRIPT_GLOSSARY_LIMITS.dictionaryEntries)
          .all(),
      ),
    listPhrases: () =>
      orNothing(() =>
        getDatabase()
          .select({ text: personalPhrases.phrase, count: personalPhrases.count })
          .from(personalPhrases)
          .orderBy(desc(personalPhrases.count), desc(personalPhrases.lastUsedAt))
          .limit(TRANSCRIPT_GLOSSARY_LIMITS.phrases)
          .all(),
      ),
  }
}

/** Without an open database there is only nothing to add. */
function orNothing<Row>(query: () => Row[]): Row[] {
  try {
    return query()
  } catch {
    return []
  }
}
