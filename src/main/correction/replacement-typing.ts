import type { TypoReplacementPlan } from '../../shared/correction/replacement-plan.ts'
import { HANGUL_ANY } from '../../shared/hangul/jamo.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import type { ReplaceOptions } from '../insertion/text-insert-service.ts'

/** What it takes to change the text of another program under the user's hands. */
export interface ReplacementTyping {
  replaceBeforeCaret(deleteCount: number, text: string, options?: ReplaceOptions): Promise<boolean>
  lastKeyAt(): number
  inputRevision(): number
  nativeInputTick(): number | null
  expectProgrammaticKeys(count: number): void
  expectProgrammaticInsert(text: string): () => void
  foregroundHandle(): number | null
  /** Has the field read once more, although no key has come. */
  readAgain(): void
}

/** Tells at any later time whether the text, the caret and the focus must still be as they were read. */
export function untouchedSince(ports: ReplacementTyping, context: TypedContext, lastKeyAt: number): () => boolean {
  const { nativeInputTick, windowHandle } = context
  const revision = context.inputRevision ?? ports.inputRevision()
  return () =>
    ports.lastKeyAt() === lastKeyAt &&
    ports.inputRevision() === revision &&
    (windowHandle === null || windowHandle === undefined || windowHandle === ports.foregroundHandle()) &&
    (nativeInputTick === undefined || (nativeInputTick !== null && nativeInputTick === ports.nativeInputTick()))
}

/** False when nothing was typed. The keys and the text are announced first, so that nobody takes them for the user's. */
export async function typeReplacement(
  ports: ReplacementTyping,
  { deleteCount, insertText, originalText }: TypoReplacementPlan,
  { isComposing, prefix, terminalMode }: TypedContext,
  canApply: () => boolean,
): Promise<boolean> {
  const commitComposition = isComposing && HANGUL_ANY.test(prefix.slice(-1))
  let withdrawInsert = () => {}
  let isTyped = false
  try {
    isTyped = await ports.replaceBeforeCaret(deleteCount, insertText, {
      commitComposition,
      canApply,
      requireAtomic: process.platform === 'win32',
      unlessTyping: true,
      replaced: terminalMode ? undefined : originalText,
      beforeApply(keys) {
        withdrawInsert()
        ports.expectProgrammaticKeys(keys)
        withdrawInsert = ports.expectProgrammaticInsert(insertText)
      },
    })
    return isTyped
  } finally {
    if (!isTyped) {
      withdrawInsert()
      ports.expectProgrammaticKeys(0)
    }
  }
}
