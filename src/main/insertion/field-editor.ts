/**
 * Some fields can be read and selected, but take text by a paste alone. Where that comes sooner after the user's keys,
 * the field undoes both in one step.
 */
export type FieldEdit = 'done' | 'refused' | { pasteAfterMs: number }

/** Replaces text in other programs over the desktop's accessibility, without keys. */
export interface FieldEditor {
  replace(from: string, to: string): Promise<FieldEdit>
  /**
   * Whether something is selected, which can be restored then: on an X display the shell makes what it copies the
   * selected text as well, and GTK's fields give up theirs for it.
   */
  noteSelection(): Promise<boolean>
  restoreSelection(): Promise<void>
  /** Whether this text stands before the caret, and is selected now. */
  select(text: string): Promise<boolean>
  /** Whether this text has come to stand before the caret. */
  awaits(text: string): Promise<boolean>
  /** Whether a text with this end has come since `noteSelection`. */
  shows(end: string): Promise<boolean>
  unselect(): Promise<void>
}

/** Enough of a text to know it again before the caret. */
export const endOfLine = (text: string): string => /.{0,20}$/u.exec(text)?.[0] ?? ''

let editor: FieldEditor | null = null

/** Who reaches the fields of other programs builds on insertions, and is made known here at start-up. */
export function setFieldEditor(next: FieldEditor): void {
  editor = next
}

export const getFieldEditor = (): FieldEditor | null => editor
