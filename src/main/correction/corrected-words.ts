import type { TypoReplacementPlan } from '../../shared/correction/replacement-plan.ts'
import type { TextRange } from '../../shared/correction/typo-detection.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

/**
 * Remembers which words were typed in the wrong keyboard mode until they were corrected. The keyboard is still in
 * that mode, which tells what was meant by the next word.
 */
export class CorrectedWords {
  #ranges: readonly TextRange[] = []
  /** Up to the last of them. */
  #text = ''
  #windowHandle: number | null = null

  note({ corrections, originalText, insertText }: TypoReplacementPlan, context: TypedContext): void {
    const replacedFrom = context.prefix.length - originalText.length
    const earlier = this.in(context).filter(({ end }) => end <= replacedFrom)
    let shift = 0
    const fresh = corrections
      .filter(({ source }) => source === 'layout')
      .map(({ start, end, to }) => {
        const range = { start: start + shift, end: start + shift + to.length }
        shift += to.length - (end - start)
        return range
      })
    this.#ranges = [...earlier, ...fresh]
    this.#text = context.prefix.slice(0, replacedFrom) + insertText
    this.#windowHandle = context.windowHandle
  }

  forget(): void {
    this.#ranges = []
    this.#text = ''
  }

  /** None once that text was changed or left. */
  in({ prefix, windowHandle }: TypedContext): readonly TextRange[] {
    return windowHandle === this.#windowHandle && prefix.startsWith(this.#text) ? this.#ranges : []
  }
}
