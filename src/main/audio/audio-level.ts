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

/** Lifts quiet speech, so that a level display moves with it. */
export function displayLevel(rms: number): number {
  return rms > 0 ? Math.min(1, rms ** LEVEL_CURVE_EXPONENT) : 0
}
