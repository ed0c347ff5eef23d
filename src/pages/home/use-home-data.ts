import { useEffect, useState } from 'react'
import type { CaptionState } from '../../shared/captions/captions.ts'
import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import type { HistoryEntry, HistoryStatsSummary } from '../../shared/records/types.ts'
import { answerOf, desktopApi, follow, whenAnswered } from '../desktop-api.ts'

const RECENT_RECORDS = 6
const RECENT_MEETINGS = 4

export interface HomeData {
  stats: HistoryStatsSummary | null
  /** Null while not loaded; empty when there is nothing to show. */
  records: readonly HistoryEntry[] | null
  meetings: readonly MeetingSessionListItem[] | null
  llmConnected: boolean | null
  /** Whether a dictation goes through the local model server, where that is on. */
  polishesLocally: boolean
  captionState: CaptionState
  meetingRecording: boolean
}

const NOTHING_YET: HomeData = {
  stats: null,
  records: null,
  meetings: null,
  llmConnected: null,
  polishesLocally: false,
  captionState: 'inactive',
  meetingRecording: false,
}

/** What the home page shows, read again whenever a record or a meeting has changed. */
export function useHomeData(): HomeData {
  const [data, setData] = useState(NOTHING_YET)
  useEffect(() => {
    const take = (change: Partial<HomeData>) => setData((before) => ({ ...before, ...change }))
    const { app, caption, config, history, llm, meetingMode, stats } = desktopApi
    const load = () => {
      whenAnswered(config.getAll(), ({ llmBackend, defaultLLMAction }) =>
        take({ polishesLocally: llmBackend === 'local' && defaultLLMAction !== 'none' }),
      )
      whenAnswered(stats.getSummary(), (summary) => take({ stats: summary }))
      const records = answerOf(history.getAll({ page: 0, pageSize: RECENT_RECORDS, sortOrder: 'desc' }))
      const meetings = answerOf(meetingMode.getSessions({ page: 1, pageSize: RECENT_MEETINGS }))
      void records.then((answer) => take({ records: answer.success ? answer.data.entries : [] }))
      void meetings.then((answer) => take({ meetings: answer.success ? answer.data.sessions : [] }))
    }
    load()
    const subscriptions = [
      app.onDataChanged(load),
      follow(
        llm.getStatus(),
        (listener) => llm.onStatusChanged(({ status }) => listener(status)),
        ({ connectionState }) => take({ llmConnected: connectionState !== 'disconnected' }),
      ),
      follow(
        caption.getState(),
        (listener) => caption.onStateChanged(({ state }) => listener(state)),
        (captionState) => take({ captionState }),
      ),
      follow(meetingMode.getState(), meetingMode.onStateChanged, ({ state }) =>
        take({ meetingRecording: state === 'recording' }),
      ),
      meetingMode.onStateChanged(load),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [])
  return data
}
