import type { SuggestionCorrection } from '../popups/payloads.ts'
import type { TypedContext } from '../typing/typed-context.ts'

/** What typo correction proposes; offsets count from the start of the text before the caret. */
interface ReplacementPlan {
  originalText: string
  insertText: string
  corrections: readonly { start: number; end: number; to: string }[]
}

/** Null when the text no longer ends with what would be replaced. */
export function toSuggestionCorrectionFromPlan(
  prefix: string,
  plan: ReplacementPlan | null,
): SuggestionCorrection | null {
  if (!plan || !prefix.endsWith(plan.originalText)) return null
  const base = plan.corrections[0]?.start ?? 0
  return {
    from: plan.originalText,
    to: plan.insertText,
    edits: plan.corrections.map(({ start, end, to }) => ({ start: start - base, end: end - base, to })),
  }
}

/** The context as it will read once the correction is applied. */
export function applyCorrectionToContext(context: TypedContext, correction: SuggestionCorrection): TypedContext {
  const { documentBefore } = context
  return {
    ...context,
    prefix: corrected(context.prefix, correction),
    ...(documentBefore && { documentBefore: corrected(documentBefore, correction) }),
  }
}

export function corrected(text: string, { from, to }: SuggestionCorrection): string {
  return text.endsWith(from) ? text.slice(0, text.length - from.length) + to : text
}

/** Follows a blank that was typed or removed after the correction was found; null when the text moved on. */
export function alignCorrectionToPrefix(prefix: string, correction: SuggestionCorrection): SuggestionCorrection | null {
  if (prefix.endsWith(correction.from)) return correction
  const core = correction.from.trimEnd()
  const written = prefix.trimEnd()
  const blanks = prefix.slice(written.length)
  if (!core || /[\r\n]/.test(blanks) || !written.endsWith(core)) return null
  return { ...correction, from: core + blanks, to: correction.to.trimEnd() + blanks }
}
