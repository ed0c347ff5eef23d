/** Replaces text in other programs over the desktop's accessibility, without keys. */
export interface FieldEditor {
  /** "paste" where the text can be read and selected, but not written. */
  replace(from: string, to: string): Promise<'done' | 'paste' | 'refused'>
  /** Whether this text stands before the caret, and is selected now. */
  select(text: string): Promise<boolean>
  /** Whether this text has come to stand before the caret. */
  awaits(text: string): Promise<boolean>
  unselect(): Promise<void>
}

let editor: FieldEditor | null = null

/** Who reaches the fields of other programs builds on insertions, and is made known here at start-up. */
export function setFieldEditor(next: FieldEditor): void {
  editor = next
}

export const getFieldEditor = (): FieldEditor | null => editor
