import type { EventEmitter } from 'node:events'
import { causeOf } from '../../shared/errors.ts'
import { type AudioDataEvent, getAudioCaptureService } from '../audio/audio-capture-service.ts'
import { calculateRMS } from '../audio/audio-level.ts'
import type { CaptionEvents, CaptionService } from '../captions/caption-service.ts'
import { getLogger } from '../system/logger.ts'
import { DiskWavAudioSink } from './disk-wav-audio-sink.ts'
import { meetingAudioFilePathSync } from './meeting-audio.ts'
import { type MeetingRecordingPorts, MeetingRecordingSession } from './meeting-recording-session.ts'

const log = getLogger('MeetingModeService')

/** The live captions, which also run the microphone for a recording. */
export type MeetingCaptions = Pick<CaptionService, 'getState' | 'start' | 'stop' | 'unwrittenMs' | 'bufferedMs'> &
  Pick<EventEmitter<CaptionEvents>, 'on' | 'off'>

export function onCaptions<Name extends 'segment' | 'segment-updated' | 'missed' | 'delta' | 'failure'>(
  captions: MeetingCaptions,
  name: Name,
  listener: (...event: CaptionEvents[Name]) => void,
): () => void {
  captions.on(name, listener as never)
  return () => void captions.off(name, listener as never)
}

/** A recording of what the captions and the microphone hear, with its sound under the meeting's id. */
export function createRecording(
  id: string,
  startedAt: number,
  captions: MeetingCaptions,
  listeners: Pick<MeetingRecordingPorts, 'onSegment' | 'onSegmentUpdated' | 'onAudioSinkError' | 'onAudioSinkBack'>,
): MeetingRecordingSession {
  const ports: MeetingRecordingPorts = {
    ...listeners,
    caption: {
      onSegment: (listener) => onCaptions(captions, 'segment', listener),
      onSegmentUpdated: (listener) => onCaptions(captions, 'segment-updated', listener),
      onMissed: (listener) => onCaptions(captions, 'missed', listener),
      unwrittenMs: () => captions.unwrittenMs,
      bufferedMs: () => captions.bufferedMs,
      stop: () => captions.stop('meeting'),
    },
    audio: { onChunk: hearMicrophone },
    audioSink: new DiskWavAudioSink(meetingAudioFilePathSync(id)),
    onStopError: (error) => log.error(`자막 정지 실패 — 지금까지의 전사로 저장한다: ${causeOf(error)}`),
  }
  return new MeetingRecordingSession(id, startedAt, ports, calculateRMS)
}

function hearMicrophone(listener: (pcm: Uint8Array) => void): () => void {
  const microphone = getAudioCaptureService()
  const onFrame = ({ buffer }: AudioDataEvent) => listener(buffer)
  microphone.on('audio-data', onFrame)
  return () => void microphone.off('audio-data', onFrame)
}
