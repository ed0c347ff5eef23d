import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'

const log = getLogger('ZaredModeService')

/** Handles entries one after another, in the order in which they came. */
export class SerialQueue<Entry> {
  readonly #handle: (entry: Entry) => Promise<void>
  #waiting: Entry[] = []
  #isRunning = false

  constructor(handle: (entry: Entry) => Promise<void>) {
    this.#handle = handle
  }

  add(entry: Entry): void {
    this.#waiting.push(entry)
    if (!this.#isRunning) void this.#run()
  }

  clear(): void {
    this.#waiting = []
  }

  async #run(): Promise<void> {
    this.#isRunning = true
    for (let entry = this.#waiting.shift(); entry !== undefined; entry = this.#waiting.shift()) {
      try {
        await this.#handle(entry)
      } catch (thrown) {
        log.error(`Action processing error: ${causeOf(thrown)}`)
      }
    }
    this.#isRunning = false
  }
}
