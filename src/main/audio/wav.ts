import { AUDIO_FORMAT } from '../../shared/constants.ts'

export const PCM16_MONO_16K_BYTES_PER_SECOND = 32_000

const HEADER_BYTES = 44

/** Takes audio in the format that the recorder delivers. */
export function pcmToWav(pcm: Uint8Array): Buffer<ArrayBuffer> {
  const { SAMPLE_RATE, CHANNELS, BIT_DEPTH, BYTES_PER_SAMPLE } = AUDIO_FORMAT
  const blockAlign = CHANNELS * BYTES_PER_SAMPLE
  const wav = Buffer.alloc(HEADER_BYTES + pcm.length)
  wav.write('RIFF', 0, 'ascii')
  wav.writeUInt32LE(36 + pcm.length, 4)
  wav.write('WAVEfmt ', 8, 'ascii')
  wav.writeUInt32LE(16, 16)
  wav.writeUInt16LE(1, 20)
  wav.writeUInt16LE(CHANNELS, 22)
  wav.writeUInt32LE(SAMPLE_RATE, 24)
  wav.writeUInt32LE(SAMPLE_RATE * blockAlign, 28)
  wav.writeUInt16LE(blockAlign, 32)
  wav.writeUInt16LE(BIT_DEPTH, 34)
  wav.write('data', 36, 'ascii')
  wav.writeUInt32LE(pcm.length, 40)
  wav.set(pcm, HEADER_BYTES)
  return wav
}

/** A short 440 Hz tone for connection tests. */
export function createProbeWav(durationMs: number): Buffer<ArrayBuffer> {
  const samples = Math.floor((AUDIO_FORMAT.SAMPLE_RATE * durationMs) / 1000)
  const pcm = Buffer.alloc(samples * AUDIO_FORMAT.BYTES_PER_SAMPLE)
  for (let index = 0; index < samples; index++) {
    const value = Math.floor(Math.sin((2 * Math.PI * 440 * index) / AUDIO_FORMAT.SAMPLE_RATE) * 8000)
    pcm.writeInt16LE(value, index * AUDIO_FORMAT.BYTES_PER_SAMPLE)
  }
  return pcmToWav(pcm)
}

/** Neither copies nor converts: only the type that an HTTP body asks for. */
export function bufferToBody(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  return bytes as Uint8Array<ArrayBuffer>
}

/** Grows with the audio, because an engine on the processor alone can be slower than real time. */
export function transcriptionTimeoutMs(
  pcmBytes: number,
  { floorMs, perAudioSecondMs }: { floorMs: number; perAudioSecondMs: number },
): number {
  const seconds = Math.max(0, pcmBytes) / PCM16_MONO_16K_BYTES_PER_SECOND
  return Math.max(floorMs, Math.ceil(seconds * perAudioSecondMs))
}
