import { useEffect, useRef } from 'react'
import { answerOf, desktopApi } from '../../desktop-api.ts'
import { useI18n } from '../../texts/i18n.tsx'
import { useNotify } from '../../ui/notices.tsx'

/** Enough to hear what was meant. */
const PLAYED_MS = 60_000

/** Plays a meeting from one of its lines on. The same line again, or leaving the page, ends it. */
export function useLineSound(sessionId: string): (timestampMs: number) => Promise<void> {
  const { t } = useI18n()
  const notify = useNotify()
  const playing = useRef<{ timestampMs: number; audio?: HTMLAudioElement } | null>(null)
  const stop = () => {
    const { audio } = playing.current ?? {}
    playing.current = null
    if (!audio) return
    audio.pause()
    URL.revokeObjectURL(audio.src)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: it ends whatever plays by then
  useEffect(() => stop, [sessionId])

  return async (timestampMs) => {
    const isSame = playing.current?.timestampMs === timestampMs
    stop()
    if (isSame) return
    const own: typeof playing.current = { timestampMs }
    playing.current = own
    const request = { sessionId, fromMs: timestampMs, toMs: timestampMs + PLAYED_MS }
    const answer = await answerOf(desktopApi.meetingMode.getSound(request))
    if (playing.current !== own) return
    if (!answer.success || !answer.data) {
      playing.current = null
      notify({ message: t('history.audioUnavailable'), severity: 'info' })
      return
    }
    own.audio = new Audio(URL.createObjectURL(new Blob([new Uint8Array(answer.data)], { type: 'audio/wav' })))
    own.audio.onended = stop
    await own.audio.play().catch(stop)
  }
}
