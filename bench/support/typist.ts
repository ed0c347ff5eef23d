import { type TypoCorrectionDeps, TypoCorrectionService } from '../../src/main/correction/typo-correction-service.ts'
import type { TypoRulesAccess } from '../../src/main/correction/typo-rules-client.ts'
import type { TypoCorrection } from '../../src/shared/correction/typo-correction.ts'
import { hangulToLatin } from '../../src/shared/hangul/two-set-keyboard.ts'
import { typedContext } from '../../src/shared/typing/test-context.ts'

/** After a word, and once somebody stops. */
const AFTER_WORD_MS = 140
const STOPPED_MS = 700

/** Somebody who types into a field that the running correction service reads and changes. */
export class Typist {
  text = ''
  #correction: TypoCorrection | undefined
  #field = 1
  #keys = 0
  readonly #service: TypoCorrectionService

  constructor(rules: TypoRulesAccess) {
    const ports = {
      replaceBeforeCaret: async (deleteCount: number, text: string, options?: { canApply?: () => boolean }) => {
        if (!options?.canApply?.()) return false
        this.text = this.text.slice(0, -deleteCount) + text
        return true
      },
      lastKeyAt: () => 1,
      inputRevision: () => this.#keys,
      nativeInputTick: () => null,
      expectProgrammaticKeys() {},
      expectProgrammaticInsert: () => () => {},
      foregroundHandle: () => this.#field,
      readAgain() {},
      recentTexts: () => [],
      warmModel: () => null,
      async *generate() {},
    } satisfies TypoCorrectionDeps
    this.#service = new TypoCorrectionService(ports, rules)
    this.#service.on('corrected', ({ corrections }) => {
      this.#correction = corrections[0]
    })
  }

  /** The text stands in a field of its own, and its last word was just typed. */
  startAnew(text = ''): void {
    this.#field += 1
    this.text = text
  }

  /** What is corrected when the typist rests here. */
  async rest(hasStopped = true): Promise<TypoCorrection | undefined> {
    this.#correction = undefined
    this.#keys += hangulToLatin(/\S*\s*$/.exec(this.text)?.[0] ?? '').length
    const idleMs = hasStopped ? STOPPED_MS : AFTER_WORD_MS
    const reading = { windowHandle: this.#field, idleMs, inputRevision: this.#keys, typedKeys: this.#keys }
    const handling = this.#service.handleTypingContext(typedContext(this.text, reading))
    if (handling === 'checking') {
      await new Promise<void>((resolve) => {
        const done = () => {
          this.#service.off('settled', done).off('corrected', done)
          resolve()
        }
        this.#service.on('settled', done).on('corrected', done)
      })
    }
    return this.#correction
  }
}
