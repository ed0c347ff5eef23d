import type { Failure } from '../../../shared/errors.ts'
import type { MeetingDocument } from '../../../shared/meetings/documents.ts'
import { Observable } from '../../observable.ts'
import type { EditResult, SaveOutcome } from '../answers.ts'
import { type DraftStorage, documentStorageKey, loadDraft, saveDraft } from '../drafts.ts'
import { toggleActionItem } from './checklist.ts'
import { failedOutcome } from './failed-outcome.ts'

export const AUTOSAVE_MS = 500

export interface MeetingDocumentsPort {
  saveContent(documentId: string, text: string): Promise<SaveOutcome>
  remove(documentId: string): Promise<SaveOutcome>
}

interface DocumentsState {
  documents: readonly MeetingDocument[]
  error: Failure | null
}

/**
 * The documents of one meeting, saved after a pause in typing, one save at a time for each. Text that isn't
 * saved yet is also kept as a draft, from which the next visit takes it up.
 */
export class MeetingDocumentsStore extends Observable<DocumentsState> {
  readonly #port: MeetingDocumentsPort
  readonly #drafts: DraftStorage | null
  readonly #delay: number
  /** The text of each document that the main process surely has. */
  readonly #saved: Map<string, string>
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #queues = new Map<string, Promise<EditResult>>()

  constructor(
    documents: readonly MeetingDocument[],
    port: MeetingDocumentsPort,
    delay = AUTOSAVE_MS,
    drafts: DraftStorage | null = null,
  ) {
    super({
      documents: documents.map((document) => {
        const draft = loadDraft(drafts, documentStorageKey(document))
        return draft ? { ...document, content: draft } : document
      }),
      error: null,
    })
    this.#port = port
    this.#drafts = drafts
    this.#delay = delay
    this.#saved = new Map(documents.map(({ id, content }) => [id, content]))
    for (const { id } of documents) if (this.#isUnsaved(id)) this.#saveLater(id)
  }

  add(document: MeetingDocument): void {
    if (this.#find(document.id)) return
    this.#saved.set(document.id, document.content)
    this.publish({ documents: [...this.getState().documents, document] })
  }

  /** Takes what a sync has brought, except where the user has typed something that isn't saved yet. */
  adopt(fresh: readonly MeetingDocument[]): void {
    const kept = this.getState().documents.filter(({ id }) => this.#isUnsaved(id) || this.#queues.has(id))
    for (const { id, content } of fresh) if (!kept.some((document) => document.id === id)) this.#saved.set(id, content)
    const own = new Map(kept.map((document) => [document.id, document]))
    const documents = fresh.map((document) => own.get(document.id) ?? document)
    this.publish({ documents: [...documents, ...kept.filter(({ id }) => !fresh.some((other) => other.id === id))] })
  }

  editContent(id: string, text: string): void {
    const document = this.#find(id)
    if (!document || document.content === text) return
    this.#write(id, text)
    this.#saveLater(id)
  }

  async flush(id: string): Promise<void> {
    this.#stopTimer(id)
    if (this.#isUnsaved(id)) this.#queueSave(id)
    await this.#queues.get(id)
  }

  async flushAll(): Promise<void> {
    await Promise.all(this.getState().documents.map(({ id }) => this.flush(id)))
  }

  async toggleActionItem(id: string, lineIndex: number, done: boolean): Promise<EditResult> {
    const before = this.#find(id)?.content
    const ticked = before === undefined ? null : toggleActionItem(before, lineIndex, done)
    if (before === undefined || ticked === null) return { status: 'skipped' }
    this.#write(id, ticked)
    this.#stopTimer(id)
    const result = await this.#queueSave(id)
    if (result.status === 'failed' && this.#find(id)?.content === ticked) this.#write(id, before)
    return result
  }

  async remove(id: string): Promise<EditResult> {
    const removed = this.#find(id)
    if (!removed) return { status: 'skipped' }
    this.#stopTimer(id)
    await this.#queues.get(id)
    const outcome = await this.#port.remove(id).catch(failedOutcome)
    if (!outcome.ok) {
      this.publish({ error: outcome.error })
      if (this.#isUnsaved(id)) this.#saveLater(id)
      return { status: 'failed', error: outcome.error }
    }
    this.#stopTimer(id)
    this.#saved.delete(id)
    saveDraft(this.#drafts, documentStorageKey(removed), '')
    this.publish({ documents: this.getState().documents.filter((document) => document.id !== id) })
    return { status: 'saved' }
  }

  clearError(): void {
    if (this.getState().error !== null) this.publish({ error: null })
  }

  #find(id: string): MeetingDocument | undefined {
    return this.getState().documents.find((document) => document.id === id)
  }

  #isUnsaved(id: string): boolean {
    const document = this.#find(id)
    return document !== undefined && document.content !== this.#saved.get(id)
  }

  #write(id: string, content: string): void {
    const change = (document: MeetingDocument) => (document.id === id ? { ...document, content } : document)
    this.publish({ documents: this.getState().documents.map(change) })
    this.#keepDraft(id)
  }

  #keepDraft(id: string): void {
    const document = this.#find(id)
    if (!document) return
    saveDraft(this.#drafts, documentStorageKey(document), this.#isUnsaved(id) ? document.content : '')
  }

  #saveLater(id: string): void {
    this.#stopTimer(id)
    const save = () => {
      this.#timers.delete(id)
      void this.#queueSave(id)
    }
    this.#timers.set(id, setTimeout(save, this.#delay))
  }

  #stopTimer(id: string): void {
    clearTimeout(this.#timers.get(id))
    this.#timers.delete(id)
  }

  #queueSave(id: string): Promise<EditResult> {
    const before = this.#queues.get(id) ?? Promise.resolve()
    const save = before.then(() => this.#save(id))
    this.#queues.set(id, save)
    void save.then(() => {
      if (this.#queues.get(id) === save) this.#queues.delete(id)
    })
    return save
  }

  /** Reads the text when its turn has come, so that a burst of typing is one save. */
  async #save(id: string): Promise<EditResult> {
    const text = this.#find(id)?.content
    if (text === undefined || !this.#isUnsaved(id)) return { status: 'skipped' }
    const outcome = await this.#port.saveContent(id, text).catch(failedOutcome)
    if (!outcome.ok) {
      this.publish({ error: outcome.error })
      return { status: 'failed', error: outcome.error }
    }
    this.#saved.set(id, text)
    this.#keepDraft(id)
    return { status: 'saved' }
  }
}
