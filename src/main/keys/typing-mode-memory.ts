/** In which window Korean is written, or isn't; null where that can't be told. */
export type TypingMode = { window: number; isKorean: boolean } | null

const NOTE_AFTER_MS = 500

/**
 * Windows tells the typing mode, but the key that changes it has done so before anybody hears of it. So the mode is
 * noted while the user does something else.
 */
export class TypingModeMemory {
  readonly #read: () => TypingMode
  #noted: TypingMode = null
  #timer: NodeJS.Timeout | undefined
  #isKeyDown = false

  constructor(read: () => TypingMode) {
    this.#read = read
  }

  /** Any key or click, after which it may be another one. */
  noteInput(): void {
    if (this.#isKeyDown) return
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.#noted = this.#read()
    }, NOTE_AFTER_MS).unref()
  }

  keyDown(): void {
    this.#isKeyDown = true
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  /** A second press may follow, which belongs to this one. */
  keyUp(): void {
    this.#isKeyDown = false
    this.noteInput()
  }

  /** Whether the presses since then have changed it. */
  isChanged(): boolean {
    const now = this.#read()
    return now !== null && now.window === this.#noted?.window && now.isKorean !== this.#noted.isKorean
  }
}
