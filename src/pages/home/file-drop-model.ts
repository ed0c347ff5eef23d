import { SUPPORTED_MEDIA_EXTENSIONS } from '../../shared/constants.ts'
import { ErrorCode } from '../../shared/error-codes.ts'

export function hasSupportedExtension(fileName: string): boolean {
  return SUPPORTED_MEDIA_EXTENSIONS.includes(fileName.split('.').at(-1)?.toLowerCase() ?? '')
}

/**
 * A dropped file without a path must never start a job: an empty path asks the main process for its
 * file dialog, and the user would be choosing another file.
 */
export function resolveDroppedFilePath<Dropped>(file: Dropped, lookup: (file: Dropped) => string): string | null {
  try {
    return lookup(file)?.trim() ? lookup(file) : null
  } catch {
    return null
  }
}

/** Closing the dialog or cancelling the job is no failure to the user. */
export function classifyStartFailure({ code }: { code: number | null }): 'cancelled' | 'error' {
  return code === ErrorCode.FileTranscriptionCancelled ? 'cancelled' : 'error'
}

/** Tells whether the answer of a start request still matters. */
export class StartRequestTracker {
  #latest = 0

  begin(): number {
    this.#latest += 1
    return this.#latest
  }

  invalidate(): void {
    this.#latest += 1
  }

  isCurrent(token: number): boolean {
    return token === this.#latest
  }
}
