import { causeOf } from '../../shared/errors.ts'
import { getLogger } from '../system/logger.ts'
import type { FilesPort } from './screen-ocr-ports.ts'

const log = getLogger('ScreenOcrService')

/** Files that show the screen, for programs that take nothing else. None outlives its use. */
export class TemporaryFiles {
  readonly #files: FilesPort
  readonly #uses = new Set<Promise<unknown>>()

  constructor(files: FilesPort) {
    this.#files = files
  }

  with<Result>(name: string, data: Uint8Array | string, use: (path: string) => Promise<Result>): Promise<Result> {
    const using = this.#use(name, data, use)
    const settled: Promise<unknown> = using
      .catch(() => {})
      .finally(() => {
        this.#uses.delete(settled)
      })
    this.#uses.add(settled)
    return using
  }

  async allRemoved(): Promise<void> {
    await Promise.all(this.#uses)
  }

  async #use<Result>(name: string, data: Uint8Array | string, use: (path: string) => Promise<Result>) {
    const path = await this.#files.writeTemp(name, data)
    try {
      return await use(path)
    } finally {
      await this.#files
        .remove(path)
        .catch((thrown: unknown) => log.warn(`Screen OCR temp file cleanup failed: ${causeOf(thrown)}`))
    }
  }
}
