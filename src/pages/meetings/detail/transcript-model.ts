import { Observable } from '../../observable.ts'
import type { EditResult, SaveOutcome } from '../answers.ts'
import type { LineAsSeen } from '../editable-segment.tsx'
import { failedOutcome } from './failed-outcome.ts'
import {
  applyTranscriptSegmentEdit,
  isTranscriptEdited,
  isTranscriptViewEditable,
  selectTranscript,
  type TranscriptView,
} from './transcript-segments.ts'

interface TranscriptState {
  raw: string | null
  edited: string | null
  view: TranscriptView
}

/** Writes the whole edited transcript. */
export type SaveTranscript = (text: string) => Promise<SaveOutcome>

/** Both texts of one meeting. An edit shows at once and is taken back when it can't be saved. */
export class MeetingTranscriptModel extends Observable<TranscriptState> {
  readonly #save: SaveTranscript
  #saving = 0

  constructor(raw: string | null, edited: string | null, save: SaveTranscript, view: TranscriptView = 'edited') {
    super({ raw, edited, view })
    this.#save = save
  }

  /** Something that was typed is still on its way. */
  get isSaving(): boolean {
    return this.#saving > 0
  }

  setView(view: TranscriptView): void {
    if (view !== this.getState().view) this.publish({ view })
  }

  /** Takes texts that the main process has stored already. */
  replaceTranscript(raw: string | null, edited: string | null): void {
    const before = this.getState()
    if (raw === before.raw && edited === before.edited) return
    // With only one text there is nothing to switch back with, and the raw one can't be changed.
    this.publish({ raw, edited, ...(!isTranscriptEdited(raw, edited) && { view: 'edited' }) })
  }

  async editSegment(segmentId: string, text: string, before?: LineAsSeen): Promise<EditResult> {
    const { raw, edited: previous, view } = this.getState()
    if (!isTranscriptViewEditable(view)) return { status: 'skipped', reason: 'read-only-view' }
    const shown = selectTranscript('edited', raw, previous)
    const next = applyTranscriptSegmentEdit(shown, segmentId, text, before)
    if (next === null) return { status: 'skipped', reason: 'no-change' }
    this.publish({ edited: next })
    this.#saving += 1
    const outcome = await this.#save(next).catch(failedOutcome)
    this.#saving -= 1
    if (outcome.ok) return { status: 'saved' }
    if (this.getState().edited === next) this.publish({ edited: previous })
    return { status: 'failed', error: outcome.error }
  }
}
