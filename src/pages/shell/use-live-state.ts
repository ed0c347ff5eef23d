import { useEffect, useState } from 'react'
import { desktopApi, follow } from '../desktop-api.ts'

/** Whether something records or listens right now, whoever started it. */
export function useLiveState(): { captionsActive: boolean; meetingRecording: boolean; assistantListening: boolean } {
  const [assistantListening, setAssistantListening] = useState(false)
  const [captionsActive, setCaptionsActive] = useState(false)
  const [meetingRecording, setMeetingRecording] = useState(false)
  useEffect(() => {
    const { caption } = desktopApi
    return follow(
      caption.getState(),
      (listener) => caption.onStateChanged(({ state }) => listener(state)),
      (state) => setCaptionsActive(state === 'active'),
    )
  }, [])
  useEffect(() => {
    const { meetingMode } = desktopApi
    return follow(meetingMode.getState(), meetingMode.onStateChanged, ({ state }) =>
      setMeetingRecording(state === 'recording'),
    )
  }, [])
  useEffect(() => {
    const { zaredConversation } = desktopApi
    return follow(
      zaredConversation.getState(),
      zaredConversation.onStateChanged,
      ({ state, lacksMicrophone = false }) => setAssistantListening(state === 'listening' && !lacksMicrophone),
    )
  }, [])
  return { captionsActive, meetingRecording, assistantListening }
}

/** The local model server's connection state, or null before the first answer. */
export function useModelServerStatus(): string | null {
  const [connection, setConnection] = useState<string | null>(null)
  useEffect(() => {
    const { llm } = desktopApi
    return follow(
      llm.getStatus(),
      (listener) => llm.onStatusChanged(({ status }) => listener(status)),
      ({ connectionState }) => setConnection(connectionState),
    )
  }, [])
  return connection
}
