import { isEditAtTextEnd } from '../../shared/typing/text/typed-delta.ts'
import { type HandState, hasTypedRecently } from './hand-state.ts'

interface FieldReading {
  key: string
  text: string
  hwnd: number | null
  isOwnEdit: boolean
  now: number
}

/** Tells a field that the user writes into from one that merely holds old text. */
export class FocusedField {
  readonly #hands: HandState
  #key = ''
  #textAtFocus = ''
  #isTypedInto = false
  #wantsNewStart = false
  #previous: { key: string; text: string } | null = null
  #isEditedAtEnd = true
  #wasEditable = false
  #lastWindow: number | null = null

  constructor(hands: HandState) {
    this.#hands = hands
  }

  /** A click may have gone to another field of the same name. */
  expectNewField(): void {
    this.#wantsNewStart = true
  }

  follow(reading: FieldReading): { isEdited: boolean; isEditedAtEnd: boolean } {
    const { key, text } = reading
    const wasSent = this.#wasSentWithEnter(reading)
    if (key !== this.#key || this.#wantsNewStart || wasSent) {
      this.#isTypedInto = !wasSent && this.#wasTypedInto(reading)
      this.#key = key
      this.#textAtFocus = text
      this.#wantsNewStart = false
    }
    if (wasSent) {
      this.#hands.lastTypedAt = 0
      this.#hands.typedInFocus = false
      this.#hands.mayBeComposing = false
    }
    if (this.#previous?.key !== key || reading.isOwnEdit) this.#isEditedAtEnd = true
    else if (this.#previous.text !== text) this.#isEditedAtEnd = isEditAtTextEnd(this.#previous.text, text)
    this.#previous = { key, text }
    return { isEdited: text !== this.#textAtFocus || this.#isTypedInto, isEditedAtEnd: this.#isEditedAtEnd }
  }

  /** At the end of every reading, readable or not: some fields lose their focus for a moment while they are typed in. */
  note(isEditable: boolean, hwnd: number | null): void {
    this.#wasEditable = isEditable
    this.#lastWindow = hwnd
  }

  #wasSentWithEnter({ key, text }: FieldReading): boolean {
    if (this.#hands.lastKeyKind !== 'enter' || this.#previous?.key !== key) return false
    const before = this.#previous.text
    return text === '' || (text.length < before.length && !text.includes('\n') && !before.startsWith(text))
  }

  #wasTypedInto({ hwnd, now }: FieldReading): boolean {
    const { typedInFocus, lastTypedWindow, lastTypedAt, lastClickAt } = this.#hands
    if (hwnd === null || !hasTypedRecently(this.#hands, now)) return false
    if (typedInFocus && hwnd === lastTypedWindow && lastTypedAt >= lastClickAt) return true
    return !this.#wantsNewStart && hwnd === this.#lastWindow && !this.#wasEditable && lastTypedAt > lastClickAt
  }
}
