import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import { sameLetters } from '../../shared/texts/same-letters.ts'
import { type Answer, answerOf, desktopApi } from '../desktop-api.ts'
import { Observable } from '../observable.ts'

const PAGE_SIZE = 20

interface MeetingListState {
  sessions: readonly MeetingSessionListItem[]
  /** In the whole account. */
  total: number
  loadState: 'loading' | 'ready' | 'error'
  loadingMore: boolean
}

/** The loaded meetings, newest first. An answer that a newer first page has overtaken is dropped. */
export class MeetingListStore extends Observable<MeetingListState> {
  #generation = 0

  constructor() {
    super({ sessions: [], total: 0, loadState: 'loading', loadingMore: false })
  }

  /** The newest ones; at a reload as many as are shown. */
  async loadFirst(): Promise<void> {
    this.#generation += 1
    const generation = this.#generation
    if (this.getState().loadState === 'error') this.publish({ loadState: 'loading' })
    const pageSize = Math.max(PAGE_SIZE, this.getState().sessions.length)
    const answer = await answerOf(desktopApi.meetingMode.getSessions({ page: 1, pageSize }))
    if (generation !== this.#generation) return
    if (answer.success) {
      const { sessions, total } = answer.data
      this.publish({ sessions, total, loadState: 'ready' })
    } else this.publish({ loadState: 'error' })
  }

  /** Answers false when there is something to tell the user. */
  async loadMore(): Promise<boolean> {
    if (this.getState().loadingMore) return true
    const generation = this.#generation
    this.publish({ loadingMore: true })
    // Counted from what is loaded, since a deletion moves the next meeting back into a page already read.
    const page = Math.floor(this.getState().sessions.length / PAGE_SIZE) + 1
    const answer = await answerOf(desktopApi.meetingMode.getSessions({ page, pageSize: PAGE_SIZE }))
    this.publish({ loadingMore: false })
    if (generation !== this.#generation) return true
    if (!answer.success) return false
    const { sessions, total } = answer.data
    this.publish({ sessions: appendMeetingPage(this.getState().sessions, sessions), total })
    return true
  }

  async rename(id: string, title: string): Promise<Answer<unknown>> {
    const answer = await answerOf(desktopApi.meetingMode.updateTitle({ sessionId: id, title }))
    if (answer.success) {
      const change = (item: MeetingSessionListItem) => (item.id === id ? { ...item, title } : item)
      this.publish({ sessions: this.getState().sessions.map(change) })
    }
    return answer
  }

  async delete(id: string): Promise<Answer<unknown>> {
    const answer = await answerOf(desktopApi.meetingMode.deleteSession({ sessionId: id }))
    if (answer.success) {
      const { sessions, total } = this.getState()
      this.publish({ sessions: sessions.filter((item) => item.id !== id), total: Math.max(0, total - 1) })
    }
    return answer
  }
}

export function hasMoreMeetings(loaded: number, total: number): boolean {
  return loaded < total
}

/** A meeting that a newer one has pushed onto the next page is not shown twice. */
function appendMeetingPage(
  current: readonly MeetingSessionListItem[],
  incoming: readonly MeetingSessionListItem[],
): MeetingSessionListItem[] {
  const known = new Set(current.map(({ id }) => id))
  return [...current, ...incoming.filter(({ id }) => !known.has(id))]
}

export function filterMeetingsByTitle(
  sessions: readonly MeetingSessionListItem[],
  query: string,
  untitledLabel: string,
): readonly MeetingSessionListItem[] {
  const wanted = normalize(query)
  return wanted ? sessions.filter(({ title }) => normalize(title || untitledLabel).includes(wanted)) : sessions
}

function normalize(text: string): string {
  return sameLetters(text).replace(/\s+/g, ' ').trim()
}
