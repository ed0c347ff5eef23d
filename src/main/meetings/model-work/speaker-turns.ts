import { openAsBlob, statSync } from 'node:fs'
import { ErrorCode, VyraError } from '../../../shared/errors.ts'
import type { DiarizationSegment } from '../../../shared/meetings/speaker-labels.ts'
import { PCM16_MONO_16K_BYTES_PER_SECOND } from '../../audio/wav.ts'
import { engineFetch } from '../../speech-engine/engine-key.ts'
import { getLocalSTTService } from '../../speech-engine/local-stt-service.ts'
import { makeForm } from '../../system/http-client.ts'

const DIARIZE_FLOOR_MS = 10 * 60_000
/** An engine on the processor alone can be slower than the recording was. */
const DIARIZE_MS_PER_AUDIO_SECOND = 3000

interface SpeakerTurns {
  segments: DiarizationSegment[]
  num_speakers: number
}

/** Has the speech engine listen through a recording for who speaks when. */
export async function findSpeakerTurns(
  audioPath: string,
  numSpeakers: number | undefined,
  onReady: () => void,
): Promise<SpeakerTurns> {
  const baseUrl = await getLocalSTTService().ensureSidecar()
  const form = makeForm()
  // Read from the disk while it is sent: hours of sound never lie in memory.
  form.append('audio', await openAsBlob(audioPath, { type: 'audio/wav' }), 'audio.wav')
  if (numSpeakers && numSpeakers > 0) form.append('num_speakers', String(Math.floor(numSpeakers)))
  onReady()
  const seconds = statSync(audioPath).size / PCM16_MONO_16K_BYTES_PER_SECOND
  const reply = await engineFetch(`${baseUrl}/diarize`, {
    method: 'POST',
    body: form,
    signal: AbortSignal.timeout(DIARIZE_FLOOR_MS + Math.ceil(seconds * DIARIZE_MS_PER_AUDIO_SECOND)),
  })
  if (!reply.ok) {
    const { message, reason } = (await reply.json()) as { message?: string; reason?: string }
    const failure = new VyraError(ErrorCode.DiarizationFailed, message || `Diarization failed: ${reply.status}`)
    throw reason === 'download' ? failure.because('error.download') : failure
  }
  return (await reply.json()) as SpeakerTurns
}
