import { useCallback, useEffect, useRef, useState } from 'react'
import type { CaptionState } from '../../shared/captions/captions.ts'
import type { IPCResult } from '../../shared/errors.ts'
import type { MeetingSessionListItem } from '../../shared/meetings/meetings.ts'
import type { HistoryEntry, HistoryStatsSummary } from '../../shared/records/types.ts'
import { desktopApi } from '../desktop-api.ts'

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

/**
 * What the home page shows, always from its latest load. An answer that a newer load or a state
 * event has overtaken is dropped, since it left the main process earlier.
 */
export function useHomeData(): HomeData {
  const [data, setData] = useState(NOTHING_YET)
  const counters = useRef({ load: 0, llm: 0, caption: 0 })

  const load = useCallback(() => {
    const current = counters.current
    current.load += 1
    const { load: loadNumber, llm, caption } = current

    const apply = <Answer>(
      request: Promise<IPCResult<Answer>>,
      update: (answer: IPCResult<Answer>) => Partial<HomeData> | null,
    ) =>
      request.then(
        (answer) => {
          if (current.load !== loadNumber) return
          const change = update(answer)
          if (change) setData((before) => ({ ...before, ...change }))
        },
        () => undefined,
      )

    apply(desktopApi.config.getAll(), (answer) => {
      if (!answer.success) return null
      const { llmBackend, defaultLLMAction } = answer.data
      return { polishesLocally: llmBackend === 'local' && defaultLLMAction !== 'none' }
    })
    apply(desktopApi.stats.getSummary(), (answer) => (answer.success ? { stats: answer.data } : null))
    apply(desktopApi.history.getAll({ page: 0, pageSize: RECENT_RECORDS, sortOrder: 'desc' }), (answer) => ({
      records: answer.success ? answer.data.entries : [],
    }))
    apply(desktopApi.meetingMode.getSessions({ page: 1, pageSize: RECENT_MEETINGS }), (answer) => ({
      meetings: answer.success ? answer.data.sessions : [],
    }))
    apply(desktopApi.llm.getStatus(), (answer) =>
      answer.success && current.llm === llm ? { llmConnected: answer.data.connectionState !== 'disconnected' } : null,
    )
    apply(desktopApi.caption.getState(), (answer) =>
      answer.success && current.caption === caption ? { captionState: answer.data } : null,
    )
    apply(desktopApi.meetingMode.getState(), (answer) =>
      answer.success ? { meetingRecording: answer.data.state === 'recording' } : null,
    )
  }, [])

  useEffect(() => {
    const current = counters.current
    load()
    const subscriptions = [
      desktopApi.app.onDataChanged(load),
      desktopApi.llm.onStatusChanged(({ status }) => {
        current.llm += 1
        setData((before) => ({ ...before, llmConnected: status.connectionState !== 'disconnected' }))
      }),
      desktopApi.caption.onStateChanged(({ state }) => {
        current.caption += 1
        setData((before) => ({ ...before, captionState: state }))
      }),
      desktopApi.meetingMode.onStateChanged(({ state }) => {
        setData((before) => ({ ...before, meetingRecording: state === 'recording' }))
        load()
      }),
    ]
    return () => {
      current.load += 1
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [load])

  return data
}
