import { EventEmitter } from 'node:events'
import type { TypedContext } from '../../shared/typing/typed-context.ts'

export interface TypoReplacementPlan {
  deleteCount: number
  insertText: string
  originalText: string
  corrections: { start: number; end: number; from: string; to: string; source: string }[]
}

export interface TypoProposer {
  propose(
    context: TypedContext,
    signal: AbortSignal,
    options?: { thorough?: boolean },
  ): Promise<TypoReplacementPlan | null>
}

interface ReplaceBeforeCaretOptions {
  commitComposition?: boolean
  canApply?: () => boolean
  requireAtomic?: boolean
  beforeApply?: () => void
}

/** Everything that typo correction reaches outside itself; start-up fills it in. */
export interface TypoCorrectionDeps {
  replaceBeforeCaret(deleteCount: number, text: string, options?: ReplaceBeforeCaretOptions): Promise<boolean>
  lastKeyAt(): number
  inputRevision(): number
  nativeInputTick(): number | null
  expectProgrammaticKeys(count: number): void
  expectProgrammaticInsert(text: string): () => void
  foregroundHandle(): number | null
  recentTexts(): { text: string; count: number }[]
  warmModel(): string | null
  generate(
    prompt: string,
    options: { model: string; systemPrompt: string; maxTokens: number; signal: AbortSignal },
  ): AsyncIterable<string>
}

interface TypoCorrectionEvents {
  settled: [event: { context: TypedContext }]
  corrected: [event: { corrections: TypoReplacementPlan['corrections']; appName: string | null }]
}

/** Typo correction isn't part of this version: every text passes as it was typed. */
export class TypoCorrectionService extends EventEmitter<TypoCorrectionEvents> implements TypoProposer {
  handleTypingContext(
    _context: TypedContext,
    _options?: { trailingWordOnly?: boolean },
  ): 'pass' | 'correcting' | 'checking' {
    return 'pass'
  }

  async propose(
    _context: TypedContext,
    _signal: AbortSignal,
    _options?: { thorough?: boolean },
  ): Promise<TypoReplacementPlan | null> {
    return null
  }

  dispose(): void {
    this.removeAllListeners()
  }
}

let service: TypoCorrectionService | undefined
export function initTypoCorrectionService(_ports: TypoCorrectionDeps): TypoCorrectionService {
  service?.dispose()
  service = new TypoCorrectionService()
  return service
}
