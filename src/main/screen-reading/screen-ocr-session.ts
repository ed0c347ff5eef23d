import { randomUUID } from 'node:crypto'
import type { ScreenOcrResult } from '../../shared/screen-reading/recognised-text.ts'
import type { ScreenOcrShot } from './screen-ocr-ports.ts'

/** One frozen display, from its capture until the overlay closes. */
export interface ScreenOcrSession {
  readonly id: string
  readonly shot: ScreenOcrShot
  /** Missing until a recognition delivers, and again after a change of the language. */
  result: ScreenOcrResult | undefined
  readonly abort: AbortController
  /** Rises with every recognition: only the newest one delivers. */
  recognitionRound: number
  precisionPending: boolean
  spoke: boolean
}

export function openSession(shot: ScreenOcrShot): ScreenOcrSession {
  return {
    id: randomUUID(),
    shot,
    result: undefined,
    abort: new AbortController(),
    recognitionRound: 0,
    precisionPending: false,
    spoke: false,
  }
}
