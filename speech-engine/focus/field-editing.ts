import { setTimeout as pause } from 'node:timers/promises'
import type { AccessibilityBus, Accessible } from './accessibility-bus.ts'
import { readText } from './field-text.ts'
import type { FocusTracker } from './focus-tracker.ts'

/** A program may show its text, and take it better by a paste, after so long without a key. */
export type Edit = 'done' | 'refused' | { pasteAfterMs: number }

/** Web editors that undo what comes within this time in one step, by the class of their fields. */
const UNDO_STEPS_MS: readonly [RegExp, number][] = [
  [/\bProseMirror\b/, 500],
  [/\bql-editor\b/, 1000],
]

/**
 * Browsers tell of a change some time after it. To select a text and to see another one in its place must both end
 * before the user's keys come through, which would write over a selection.
 */
const STEP_MS = 400
const LOOK_EVERY_MS = 4
/** Characters of a selected text, to know it again. */
const ENOUGH = 200
/**
 * They take keys that are handed to them, and a paste is one step to undo. The first two also take orders to edit a
 * page, and do nothing.
 */
const PASTING_TOOLKITS = ['Gecko', 'Chromium', 'Qt']

/**
 * Changes the text before the caret without keys, which an input method may lose, change or answer late. Each step
 * looks at what really stands there, and returns once the field shows its work.
 */
export class FieldEditing {
  readonly #bus: AccessibilityBus
  readonly #tracker: FocusTracker
  #element: Accessible | null = null
  #selection: number[] = []
  /** How that began. */
  #selected = ''
  /** Where that was. */
  #noted: Accessible | null = null

  constructor(bus: AccessibilityBus, tracker: FocusTracker) {
    this.#bus = bus
    this.#tracker = tracker
  }

  async replace(from: string, to: string): Promise<Edit> {
    const deadline = performance.now() + STEP_MS
    const element = await this.#open()
    if (!element) return 'refused'
    const [interfaces] = await this.#bus.call(element, 'Accessible.GetInterfaces')
    const isPasting = PASTING_TOOLKITS.includes(await this.#toolkitOf(element))
    const isWritable = (interfaces as string[]).includes('org.a11y.atspi.EditableText')
    // Others may ignore a paste that is handed to them, and nothing would be selected that tells.
    if (from === '' && !isPasting && !isWritable) return 'refused'
    if (isPasting || !isWritable) return { pasteAfterMs: await this.#undoStep() }
    // A program that stood still has the user's next keys by now.
    if (!(await this.#hasBeforeCaret(from)) || performance.now() >= deadline) return 'refused'
    const end = await this.#caret()
    const start = end - [...from].length
    const [isDeleted] = from === '' ? [] : await this.#bus.call(element, 'EditableText.DeleteText', 'ii', start, end)
    if (isDeleted === false) return 'refused'
    await this.#bus.call(element, 'EditableText.InsertText', 'isi', start, to, Buffer.byteLength(to))
    const caret = start + [...to].length
    if ((await this.#caret()) !== caret) await this.#bus.call(element, 'Text.SetCaretOffset', 'i', caret)
    return (await this.awaits(to)) ? 'done' : 'refused'
  }

  /** Whether there is one, to be restored. */
  async noteSelection(): Promise<boolean> {
    const element = await this.#open()
    this.#noted = element
    if (!element) return false
    const isSelected = await this.#hasSelection()
    this.#selection = isSelected
      ? (await this.#bus.call(element, 'Text.GetSelection', 'i', 0)).map(Number)
      : [await this.#caret()]
    if (isSelected) this.#selected = await this.#readSelected(element)
    return isSelected
  }

  /** Not where somebody has typed over it or gone on from it: the next text would take the place of other words. */
  async restoreSelection(): Promise<boolean> {
    const element = this.#element
    if (!element || (await this.#hasSelection()) || !this.#selection.includes(await this.#caret())) return false
    if ((await this.#readSelected(element)) !== this.#selected) return false
    const [isSelected] = await this.#bus.call(element, 'Text.AddSelection', 'ii', ...this.#selection)
    return isSelected === true
  }

  async #readSelected(element: Accessible): Promise<string> {
    const [start = 0, end = start] = this.#selection
    const [text] = await this.#bus.call(element, 'Text.GetText', 'ii', start, Math.min(end, start + ENOUGH))
    return String(text)
  }

  /** For a paste to take its place. */
  async select(text: string): Promise<boolean> {
    const deadline = performance.now() + STEP_MS
    const element = await this.#open()
    if (!element || !(await soon(() => this.#hasBeforeCaret(text), deadline))) return false
    const end = await this.#caret()
    const range = [end - [...text].length, end]
    if (await this.#hasSelection()) return false
    const [isTaken] = await this.#bus.call(element, 'Text.SetSelection', 'iii', 0, ...range).catch(() => [false])
    if (!isTaken) await this.#bus.call(element, 'Text.AddSelection', 'ii', ...range)
    const isSelected = await soon(async () => {
      const selected = await this.#bus.call(element, 'Text.GetSelection', 'i', 0)
      return selected.every((place, index) => place === range[index])
    }, deadline)
    // It may still come, and the user's next key would take its place.
    if (!isSelected) await this.#collapse(element, end)
    return isSelected
  }

  /** Whether this text stands before the caret by now, and not as the end of what a paste is still to replace. */
  awaits(text: string): Promise<boolean> {
    const isThere = async () => (await this.#hasBeforeCaret(text)) && !(await this.#hasSelection())
    return soon(isThere, performance.now() + STEP_MS)
  }

  /** Whether a text with this end has come since `noteSelection`, and maybe more behind it. */
  async shows(end: string): Promise<boolean> {
    const element = await this.#open()
    if (!element || !this.#noted || (await this.#hasSelection())) return false
    // A paragraph may be an element of its own.
    const [start = 0] = element.join() === this.#noted.join() ? this.#selection : []
    const [text] = await this.#bus.call(element, 'Text.GetText', 'ii', start, Math.max(start, await this.#caret()))
    return withPlainBlanks(String(text)).includes(withPlainBlanks(end))
  }

  /** After a paste that never came. */
  async unselect(): Promise<void> {
    const element = this.#element
    if (!element) return
    const [, end] = await this.#bus.call(element, 'Text.GetSelection', 'i', 0)
    if (Number(end) > 0) await this.#collapse(element, Number(end))
  }

  /** LibreOffice keeps what is selected when the caret is set to where it stands already. */
  async #collapse(element: Accessible, caret: number): Promise<void> {
    await this.#bus.call(element, 'Text.SetCaretOffset', 'i', caret)
    if (await this.#hasSelection()) await this.#bus.call(element, 'Text.SetSelection', 'iii', 0, caret, caret)
  }

  async #open(): Promise<Accessible | null> {
    const focus = await this.#tracker.find()
    this.#element = (focus && (await readText(this.#bus, focus.element)).place?.element) ?? null
    return this.#element
  }

  async #undoStep(): Promise<number> {
    const focus = await this.#tracker.find()
    const [attributes] = focus ? await this.#bus.call(focus.element, 'Accessible.GetAttributes') : []
    const { class: className = '' } = (attributes ?? {}) as Record<string, string>
    return UNDO_STEPS_MS.find(([name]) => name.test(className))?.[1] ?? 0
  }

  async #caret(): Promise<number> {
    return this.#element ? Number(await this.#bus.property(this.#element, 'Text.CaretOffset')) : -1
  }

  async #hasSelection(): Promise<boolean> {
    return this.#element !== null && Number((await this.#bus.call(this.#element, 'Text.GetNSelections'))[0]) > 0
  }

  async #hasBeforeCaret(text: string): Promise<boolean> {
    const end = await this.#caret()
    const start = end - [...text].length
    if (!this.#element || start < 0) return false
    const [found] = await this.#bus.call(this.#element, 'Text.GetText', 'ii', start, end)
    return withPlainBlanks(String(found)) === withPlainBlanks(text)
  }

  async #toolkitOf([program]: Accessible): Promise<string> {
    const root = [program, '/org/a11y/atspi/accessible/root'] as const
    return String(await this.#bus.property(root, 'Application.ToolkitName').catch(() => ''))
  }
}

/** False also for what came too late. */
async function soon(look: () => Promise<boolean>, deadline: number): Promise<boolean> {
  while (!(await look())) {
    if (performance.now() >= deadline) return false
    await pause(LOOK_EVERY_MS)
  }
  return performance.now() < deadline
}

/** Web editors write blanks that don't break. */
const withPlainBlanks = (text: string) => text.replaceAll('\u00a0', ' ')
