import type { VyraError } from '../../shared/errors.ts'
import { getAudioCaptureService } from './audio-capture-service.ts'
import { type SharedMicrophone, shareMicrophone } from './shared-microphone.ts'

const RETRY_MS = 5000

/**
 * A headset that drops out must not cost the rest of what is said: the microphone is taken up again once it
 * is back. Everyone who listened before hears it then. Answers how to let go of it.
 */
export function keepMicrophone({ onLost, onBack }: { onLost(error: VyraError): void; onBack?(): void }): () => void {
  const capture = getAudioCaptureService()
  let held: SharedMicrophone | undefined
  let timer: NodeJS.Timeout | undefined
  let isLost = false
  let isOver = false

  const retry = async () => {
    const microphone = shareMicrophone()
    const isBack = await microphone.start().then(
      () => true,
      () => false,
    )
    if (isOver || !isBack) await microphone.stop()
    if (isOver) return
    isLost = !isBack
    if (isBack) {
      held = microphone
      onBack?.()
    } else timer = setTimeout(retry, RETRY_MS)
  }
  const onError = ({ error }: { error: VyraError }) => {
    // Each try that fails says so as well.
    if (isLost) return
    isLost = true
    onLost(error)
    timer = setTimeout(retry, RETRY_MS)
  }
  capture.on('error', onError)
  return () => {
    isOver = true
    capture.off('error', onError)
    clearTimeout(timer)
    void held?.stop()
  }
}
