import { type FocusSnapshot, isXtermHelperControl } from '../../shared/typing/focus-snapshot.ts'
import { withTimeLimit } from '../system/time-limit.ts'
import { readOwnField } from './own-field.ts'

/**
 * What a text would come into: a field, a spreadsheet's cell that is chosen but not open, a page without a field,
 * a terminal within a program that isn't one, or a window of our own that takes no text. Many programs don't say.
 */
export type FocusedPlace = 'field' | 'terminal' | 'cell' | 'page' | 'nowhere' | 'unknown'

/** The text may wait so long for it. In a spreadsheet that was just entered the focus has to be searched. */
const PATIENCE_MS = 600
const CONTROLS_WITHOUT_TEXT = /^(?:link|(?:push |toggle )?button|check box|radio button)$/

type FieldReader = () => Promise<FocusSnapshot | null>
let readField: FieldReader = async () => null

/** Who reads fields of other programs builds on insertions, and is made known here at start-up. */
export function setFieldReader(reader: FieldReader): void {
  readField = reader
}

export async function focusedPlace(): Promise<FocusedPlace> {
  const own = await readOwnField()
  if (own) return own.takesText ? 'field' : 'nowhere'
  const field = await withTimeLimit(readField(), PATIENCE_MS, () => null).catch(() => null)
  return field ? placeOf(field) : 'unknown'
}

export function placeOf(snapshot: FocusSnapshot): FocusedPlace {
  const { available, isEditable, isPassword, controlType, textSource, text } = snapshot
  if (!available || !controlType) return 'unknown'
  if (controlType === 'terminal' || isXtermHelperControl(snapshot)) return 'terminal'
  if (isEditable && textSource === 'none' && /^table\b/.test(controlType)) return 'cell'
  if (isEditable || isPassword) return 'field'
  // A browser that describes no pages shows an empty one in the place of every field.
  return text.trim() || CONTROLS_WITHOUT_TEXT.test(controlType) ? 'page' : 'unknown'
}
