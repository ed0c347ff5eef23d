import { typoRegionStart } from '../../shared/correction/text-surroundings.ts'

/** The words before the caret that a check looks at. */
export const regionOf = (prefix: string) => prefix.slice(typoRegionStart(prefix))

/** What needs no second look: the region that was examined last, and what a correction made of it. */
export class CheckedRegion {
  #examined = ''
  #corrected = ''
  #window: number | null = null

  has(region: string): boolean {
    return region === this.#examined || (this.#corrected !== '' && region === this.#corrected)
  }

  noteExamined(region: string): void {
    this.#examined = region
  }

  noteCorrected(region: string, corrected: string): void {
    this.#examined = region
    this.#corrected = corrected
  }

  /** Forgets what the user has left: the same words in another window are other words. */
  follow(region: string, window: number | null): void {
    if (!this.has(region) || window !== this.#window) this.forget()
    this.#window = window
  }

  forget(): void {
    this.#examined = ''
    this.#corrected = ''
  }
}
