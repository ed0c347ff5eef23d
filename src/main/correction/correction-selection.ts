import { LONGEST_ADDITION } from '../../shared/correction/replacement-plan.ts'
import type { TypoCorrection } from '../../shared/correction/typo-correction.ts'

const BOUNDARY = '[ \\t.,!?;:~\\u2026\\uff1f\\uff01\\u3002]'
const BOUNDARY_ONLY_RUN_RE = new RegExp(`^${BOUNDARY}*$`)
const BOUNDARY_DELTA_RE = new RegExp(`^${BOUNDARY}{1,4}$`)
const BOUNDARY_PUNCT_GLOBAL_RE = new RegExp(BOUNDARY, 'g')
const TRAILING_BOUNDARY_RE = new RegExp(`${BOUNDARY}$`)

/** Characters before the caret that may be retyped while the user goes on typing. */
const MAX_FAST_DELETE_CHARS = 22
const MAX_INPLACE_DELETE_CHARS = 32
/** The whole region, for someone who has stopped. */
const MAX_SETTLED_DELETE_CHARS = 120
export const LAYOUT_TRAILING_MIN_IDLE_MS = 650
export const SETTLED_MIN_IDLE_MS = 600

export interface CorrectionSelection {
  corrections: TypoCorrection[]
  /** How many characters may be deleted for them. */
  limit: number
}

export const endsWithBoundary = (text: string) => TRAILING_BOUNDARY_RE.test(text)

export function spanFor(idleMs: number): number {
  return idleMs >= LAYOUT_TRAILING_MIN_IDLE_MS ? MAX_SETTLED_DELETE_CHARS : MAX_FAST_DELETE_CHARS
}

export function withinSpan(prefix: string, corrections: readonly TypoCorrection[], span: number): TypoCorrection[] {
  return corrections.filter(({ start }) => prefix.length - start <= span)
}

/** The unbroken run of wrong words that ends at the caret. */
export function selectTrailingCorrections(
  prefix: string,
  detected: readonly TypoCorrection[],
  span: number,
): CorrectionSelection {
  const corrections: TypoCorrection[] = []
  let limit = span
  for (const correction of detected.toReversed()) {
    const after = prefix.slice(correction.end)
    const nearest = corrections[0]
    const isFinishedWord = !nearest && endsWithBoundary(prefix) && BOUNDARY_ONLY_RUN_RE.test(after)
    const allowed = isFinishedWord ? Math.max(span, MAX_INPLACE_DELETE_CHARS) : span
    if (prefix.length - correction.start > allowed) break
    const isPassed = after.replace(BOUNDARY_PUNCT_GLOBAL_RE, '').length > 2
    if (nearest ? !isNegligible(prefix.slice(correction.end, nearest.start)) : isPassed) break
    if (!nearest) limit = allowed
    corrections.unshift(correction)
  }
  return { corrections, limit }
}

function isNegligible(between: string): boolean {
  return BOUNDARY_ONLY_RUN_RE.test(between) || between.trim().length <= 2
}

/** Whether what was added to a text under examination leaves the answer as good as it was. */
export function isSmallAddition(added: string, isWordFinished: boolean): boolean {
  if (added.length < 1 || added.length > LONGEST_ADDITION) return false
  return BOUNDARY_DELTA_RE.test(added) || (isWordFinished && endsWithBoundary(added))
}
