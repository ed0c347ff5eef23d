import type { HistoryEntry, HistoryListPage } from '../../shared/records/types.ts'
import { Observable } from '../observable.ts'
import { type RecordsSource, sourceKey } from './records-filter.ts'

const PAGE_SIZE = 50

export interface RecordsListState {
  /** Newest first, each id once. */
  entries: readonly HistoryEntry[]
  total: number
  loadedPages: number
  status: 'loading' | 'ready' | 'error'
  loadingMore: boolean
  loadMoreFailed: boolean
}

const INITIAL_RECORDS_STATE: RecordsListState = {
  entries: [],
  total: 0,
  loadedPages: 0,
  status: 'loading',
  loadingMore: false,
  loadMoreFailed: false,
}

/** An operation that fails answers null. */
export interface RecordsPort {
  fetchPage(source: RecordsSource, page: number, pageSize: number): Promise<HistoryListPage | null>
  fetchById(id: string): Promise<HistoryEntry | null>
}

export function hasMoreRecords(state: RecordsListState, pageSize = PAGE_SIZE): boolean {
  return state.status === 'ready' && state.loadedPages * pageSize < state.total
}

/**
 * The records that a page has loaded. An answer to a question that is no longer asked is dropped:
 * a new source and a reload take a new generation, and every answer is held against it.
 */
export class RecordsListStore extends Observable<RecordsListState> {
  readonly #port: RecordsPort
  readonly #pageSize: number
  #source: RecordsSource | null = null
  #generation = 0
  /** Fetched one by one, so that a reload must not drop them. */
  #pinned: readonly HistoryEntry[] = []
  /** The source that the loaded pages are from. */
  #loadedSource: RecordsSource | null = null

  constructor(port: RecordsPort, pageSize = PAGE_SIZE) {
    super(INITIAL_RECORDS_STATE)
    this.#port = port
    this.#pageSize = pageSize
  }

  async setSource(source: RecordsSource): Promise<void> {
    if (this.#source && sourceKey(this.#source) === sourceKey(source)) return
    this.#source = source
    this.#pinned = []
    const generation = this.#nextGeneration()
    const status = this.getState().status === 'ready' ? 'ready' : 'loading'
    this.publish({ status, loadingMore: false, loadMoreFailed: false })
    const page = await this.#fetchPage(source, 0, this.#pageSize)
    if (generation !== this.#generation) return
    if (page) this.#publishRange(page, 1)
    else this.publish({ ...INITIAL_RECORDS_STATE, status: 'error' })
  }

  /** Reads the whole loaded range again, in one request. */
  async reload(): Promise<void> {
    if (!this.#source) return
    const generation = this.#nextGeneration()
    const pages = Math.max(1, this.getState().loadedPages)
    if (this.getState().status === 'error') this.publish({ status: 'loading' })
    const page = await this.#fetchPage(this.#source, 0, pages * this.#pageSize)
    if (generation !== this.#generation) return
    if (page) this.#publishRange(page, pages)
    else if (this.getState().status === 'ready') this.publish({ loadingMore: false })
    else this.publish({ ...INITIAL_RECORDS_STATE, status: 'error' })
  }

  async loadMore(): Promise<void> {
    if (!this.#source || this.getState().loadingMore || !hasMoreRecords(this.getState(), this.#pageSize)) return
    // The pages still on screen are another source's, and say nothing of which comes next.
    if (this.#source !== this.#loadedSource) return
    const generation = this.#generation
    const next = this.getState().loadedPages
    this.publish({ loadingMore: true, loadMoreFailed: false })
    const page = await this.#fetchPage(this.#source, next, this.#pageSize)
    if (generation !== this.#generation) return
    if (!page) {
      this.publish({ loadingMore: false, loadMoreFailed: true })
      return
    }
    this.publish({
      entries: mergeRecords(this.getState().entries, page.entries),
      total: page.total,
      loadedPages: next + 1,
      loadingMore: false,
      loadMoreFailed: false,
    })
  }

  /** Fetches a record that no loaded page holds. Answers whether it is in the list now. */
  async ensureRecord(id: string): Promise<boolean> {
    if (this.getState().entries.some((entry) => entry.id === id)) return true
    const source = this.#source
    const record = await this.#port.fetchById(id).catch(() => null)
    // A reload meanwhile changes nothing about this record; another source does.
    if (!record || source !== this.#source) return false
    this.#pinned = mergeRecords(this.#pinned, [record])
    this.publish({ entries: mergeRecords(this.getState().entries, [record]) })
    return true
  }

  patch(id: string, fields: Partial<HistoryEntry>): void {
    const lay = (entry: HistoryEntry) => (entry.id === id ? { ...entry, ...fields } : entry)
    this.#pinned = this.#pinned.map(lay)
    this.publish({ entries: this.getState().entries.map(lay) })
  }

  /** Drops a record whose deletion the main process has confirmed. */
  remove(id: string): void {
    this.#pinned = this.#pinned.filter((entry) => entry.id !== id)
    const entries = this.getState().entries.filter((entry) => entry.id !== id)
    if (entries.length === this.getState().entries.length) return
    this.publish({ entries, total: Math.max(0, this.getState().total - 1) })
    // Every later page begins one record earlier now.
    void this.reload()
  }

  /** Every record was deleted: nothing that was fetched by itself may come back. */
  forgetPinned(): void {
    this.#pinned = []
  }

  #nextGeneration(): number {
    this.#generation += 1
    return this.#generation
  }

  #fetchPage(source: RecordsSource, page: number, pageSize: number): Promise<HistoryListPage | null> {
    return this.#port.fetchPage(source, page, pageSize).catch(() => null)
  }

  #publishRange(page: HistoryListPage, loadedPages: number): void {
    this.#loadedSource = this.#source
    const entries = keepUnchanged(this.getState().entries, mergeRecords(this.#pinned, page.entries))
    this.publish({
      entries,
      total: page.total,
      loadedPages,
      status: 'ready',
      loadingMore: false,
      loadMoreFailed: false,
    })
  }
}

/** A record that was read again without a change stays the object it was, so that its row isn't drawn again. */
function keepUnchanged(before: readonly HistoryEntry[], entries: readonly HistoryEntry[]): readonly HistoryEntry[] {
  const known = new Map(before.map((entry) => [entry.id, entry]))
  return entries.map((entry) => {
    const old = known.get(entry.id)
    const isSame = old && (Object.keys(entry) as (keyof HistoryEntry)[]).every((field) => old[field] === entry[field])
    return isSame ? old : entry
  })
}

/** Each id once, the incoming value winning, newest first. */
function mergeRecords(existing: readonly HistoryEntry[], incoming: readonly HistoryEntry[]): readonly HistoryEntry[] {
  const byId = new Map([...existing, ...incoming].map((entry) => [entry.id, entry]))
  return [...byId.values()].sort((first, second) => second.createdAt - first.createdAt)
}
