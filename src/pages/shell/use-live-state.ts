import { useEffect, useState } from 'react'
import { desktopApi } from '../desktop-api.ts'

/** Whether something records or listens right now, whoever started it. */
export function useLiveState(): { captionsActive: boolean; meetingRecording: boolean } {
  const [captionsActive, setCaptionsActive] = useState(false)
  const [meetingRecording, setMeetingRecording] = useState(false)
  useEffect(
    () =>
      follow(
        () => desktopApi.caption.getState(),
        (listener) => desktopApi.caption.onStateChanged(({ state }) => listener(state)),
        (state) => setCaptionsActive(state === 'active'),
      ),
    [],
  )
  useEffect(
    () =>
      follow(
        () => desktopApi.meetingMode.getState(),
        (listener) => desktopApi.meetingMode.onStateChanged(listener),
        ({ state }) => setMeetingRecording(state === 'recording'),
      ),
    [],
  )
  return { captionsActive, meetingRecording }
}

/** The local model server's connection state, or null before the first answer. */
export function useModelServerStatus(): string | null {
  const [connection, setConnection] = useState<string | null>(null)
  useEffect(
    () =>
      follow(
        () => desktopApi.llm.getStatus(),
        (listener) => desktopApi.llm.onStatusChanged(({ status }) => listener(status)),
        ({ connectionState }) => setConnection(connectionState),
      ),
    [],
  )
  return connection
}

type Answer<State> = { success: true; data: State } | { success: false }

/** Takes the state once and then every change; an answer that a change has overtaken is dropped. */
function follow<State>(
  request: () => Promise<Answer<State>>,
  subscribe: (listener: (state: State) => void) => () => void,
  apply: (state: State) => void,
): () => void {
  let overtaken = false
  const unsubscribe = subscribe((state) => {
    overtaken = true
    apply(state)
  })
  request().then(
    (answer) => {
      if (answer.success && !overtaken) apply(answer.data)
    },
    () => undefined,
  )
  return () => {
    overtaken = true
    unsubscribe()
  }
}
