import { useEffect } from 'react'
import { desktopApi } from '../desktop-api.ts'
import { createSystemAudioCaptureController } from './browser-system-audio.ts'

/** Captures the desktop's sound while the main process asks for it, whatever page is shown. */
export function useSystemAudioCapture(): void {
  useEffect(() => {
    const { caption } = desktopApi
    const capture = createSystemAudioCaptureController({ onPcm: caption.sendSystemAudioData })
    const subscriptions = [
      caption.onStartSystemAudio(() => void capture.start().catch(caption.failSystemAudio)),
      caption.onStopSystemAudio(() => capture.stop()),
    ]
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
      capture.stop()
    }
  }, [])
}
