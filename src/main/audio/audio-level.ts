const LEVEL_CURVE_EXPONENT = 0.28

/** Normalised root-mean-square of 16-bit samples, 0 to 1; a trailing odd byte is no sample. */
export function calculateRMS(pcm: Uint8Array): number {
  const samples = Math.floor(pcm.length / 2)
  if (samples === 0) return 0
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength)
  let sum = 0
  for (let index = 0; index < samples; index++) {
    const value = view.getInt16(index * 2, true)
    sum += value * value
  }
  return Math.min(1, Math.sqrt(sum / samples) / 32_768)
}

/** Below it, nobody speaks, not even at the far end of a quiet room. */
export const VOICE_RMS = 0.0003

/** A tenth of a second of 16 kHz samples. */
const WINDOW_BYTES = 3200
/** Louder than the noise of a microphone in a quiet room, quieter than a murmur. */
const SOUND_RMS = 0.005
/** A click of the key or a knock on the table is shorter. */
const SOUND_WINDOWS = 3

/** Whether a recording holds more than silence, however short the sound and however long the recording. */
export function hasSound(pcm: Uint8Array | null): boolean {
  let loud = 0
  for (let start = 0; pcm && start < pcm.length; start += WINDOW_BYTES) {
    if (calculateRMS(pcm.subarray(start, start + WINDOW_BYTES)) >= SOUND_RMS) loud += 1
    if (loud === SOUND_WINDOWS) return true
  }
  return false
}

/** Lifts quiet speech, so that a level display moves with it. */
export function displayLevel(rms: number): number {
  return rms > 0 ? Math.min(1, rms ** LEVEL_CURVE_EXPONENT) : 0
}
