import { extname } from 'node:path'
import { Worker } from 'node:worker_threads'
import { getLogger } from '../system/logger.ts'
import { getDictionaryFolder } from '../system/paths.ts'
import type { TypoRules } from './typo-rules.ts'

export interface DictionaryFolders {
  /** Only for people who write Korean. */
  korean?: string
  english: string
  others: readonly string[]
}

type Rule = 'learnOwnWords' | 'areWritten' | 'examine' | 'readModelAnswer'
type Answer<Name extends Rule> = ReturnType<TypoRules[Name]>

export interface TypoRulesOrder {
  id: number
  rule: Rule
  values: readonly unknown[]
}

export type TypoRulesAnswer = { id: number } & ({ value: unknown } | { failure: string })

/** The rules as others reach them. */
export interface TypoRulesAccess {
  /**
   * Before every question. The dictionaries are read with the first one, which waits for them. Answers true when
   * nothing of the user's own words is known any more, or yet.
   */
  prepare(writesKorean: boolean): boolean
  ask<Name extends Rule>(rule: Name, ...values: Parameters<TypoRules[Name]>): Promise<Answer<Name>>
  /** Everything that was read or learned of the user's words. */
  forget(): void
  dispose(): void
}

const log = getLogger('TypoCorrectionService')
/** The build makes a script of its own of it. */
const THREAD = new URL(`./typo-rules-thread${extname(import.meta.url) === '.ts' ? '.ts' : '.cjs'}`, import.meta.url)
/** Of the interface, as far as they are written with Latin letters, and Italian. */
const OTHER_LANGUAGES = ['en-gb', 'de', 'es', 'fr', 'it', 'pt', 'vi']
/** The dictionaries need half of it. With more at hand, reading them leaves three times the memory behind. */
const MEMORY = { maxYoungGenerationSizeMb: 4, maxOldGenerationSizeMb: 100 }

/** Keeps the dictionaries and the work with them in a thread, so that neither holds up the hotkeys. */
export class TypoRulesClient implements TypoRulesAccess {
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>()
  #thread: Worker | null = null
  #knowsKorean = false
  #failure = ''
  #lastId = 0

  prepare(writesKorean: boolean): boolean {
    if (this.#failure || (this.#thread && (this.#knowsKorean || !writesKorean))) return false
    this.dispose()
    this.#knowsKorean = writesKorean
    this.#start()
    return true
  }

  ask<Name extends Rule>(rule: Name, ...values: Parameters<TypoRules[Name]>): Promise<Answer<Name>> {
    const waiting = Promise.withResolvers<unknown>()
    this.#lastId += 1
    if (this.#failure) waiting.reject(new Error(this.#failure))
    else this.#waiting.set(this.#lastId, waiting)
    this.#thread?.postMessage({ id: this.#lastId, rule, values } satisfies TypoRulesOrder)
    return waiting.promise as Promise<Answer<Name>>
  }

  /** The thread remembers words in many places. The next question starts another. */
  forget(): void {
    this.dispose()
    this.#thread = null
  }

  dispose(): void {
    void this.#thread?.terminate()
    this.#rejectAll('The thread was ended')
  }

  #start(): void {
    const workerData: DictionaryFolders = {
      english: getDictionaryFolder('en'),
      others: OTHER_LANGUAGES.map(getDictionaryFolder),
      ...(this.#knowsKorean && { korean: getDictionaryFolder('ko') }),
    }
    const thread = new Worker(THREAD, { workerData, resourceLimits: MEMORY })
    thread.unref()
    thread.on('message', (answer: TypoRulesAnswer) => {
      const waiting = this.#waiting.get(answer.id)
      this.#waiting.delete(answer.id)
      if ('failure' in answer) waiting?.reject(new Error(answer.failure))
      else waiting?.resolve(answer.value)
    })
    // No other is started: without dictionaries nothing is corrected.
    thread.on('error', ({ message }) => {
      log.error(`오타 교정 사전을 쓸 수 없다: ${message}`)
      this.#failure = message
      this.#rejectAll(message)
    })
    this.#thread = thread
  }

  #rejectAll(why: string): void {
    for (const { reject } of this.#waiting.values()) reject(new Error(why))
    this.#waiting.clear()
  }
}
