import type { EventEmitter } from 'node:events'
import { type AudioDataEvent, getAudioCaptureService } from '../../audio/audio-capture-service.ts'
import type { CaptionEvents, CaptionService } from '../../captions/caption-service.ts'

/** The live captions, which also run the microphone for a recording. */
export type MeetingCaptions = Pick<CaptionService, 'getState' | 'start' | 'stop' | 'unwrittenMs' | 'bufferedMs'> &
  Pick<EventEmitter<CaptionEvents>, 'on' | 'off'>

export function onCaptions<Name extends keyof CaptionEvents>(
  captions: MeetingCaptions,
  name: Name,
  listener: (...event: CaptionEvents[Name]) => void,
): () => void {
  captions.on(name, listener as never)
  return () => void captions.off(name, listener as never)
}

export function onMicrophone(listener: (pcm: Uint8Array) => void): () => void {
  const microphone = getAudioCaptureService()
  const onFrame = ({ buffer }: AudioDataEvent) => listener(buffer)
  microphone.on('audio-data', onFrame)
  return () => void microphone.off('audio-data', onFrame)
}
