import { useEffect } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { createSystemAudioCaptureController } from './browser-system-audio.ts'

/** Captures the desktop's sound while the main process asks for it, whatever page is shown. */
export function useSystemAudioCapture(): void {
  useEffect(() => {
    const { caption } = desktopApi
    const capture = createSystemAudioCaptureController({ onPcm: caption.sendSystemAudioData })
    const subscriptions = [
      // Captions go on without this sound; nobody waits for an answer.
      caption.onStartSystemAudio(() => void capture.start().catch(() => undefined)),
      caption.onStopSystemAudio(() => capture.stop()),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      capture.stop()
    }
  }, [])
}
