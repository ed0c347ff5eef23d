import { AUDIO_FORMAT } from '../../shared/constants.ts'

export const PCM16_MONO_16K_BYTES_PER_SECOND = 32_000

export const WAV_HEADER_BYTES = 44
/** The header counts the file's remaining bytes in 32 bits. */
export const MAX_WAV_DATA_BYTES = 0xffff_ffff - 36

/** Takes audio in the format that the recorder delivers. */
export function pcmToWav(pcm: Uint8Array): Buffer<ArrayBuffer> {
  const wav = Buffer.alloc(WAV_HEADER_BYTES + pcm.length)
  writeWavHeader16kMonoPcm16(wav, pcm.length)
  wav.set(pcm, WAV_HEADER_BYTES)
  return wav
}

/** Fills the first 44 bytes and answers the same buffer. */
export function writeWavHeader16kMonoPcm16<Header extends Buffer>(header: Header, dataSize: number): Header {
  if (!Number.isInteger(dataSize) || dataSize < 0 || dataSize > MAX_WAV_DATA_BYTES) {
    throw new RangeError(`WAV data size exceeds uint32 RIFF limit (0..${MAX_WAV_DATA_BYTES}): ${dataSize}`)
  }
  const { SAMPLE_RATE, CHANNELS, BIT_DEPTH, BYTES_PER_SAMPLE } = AUDIO_FORMAT
  const blockAlign = CHANNELS * BYTES_PER_SAMPLE
  header.write('RIFF', 0, 'ascii')
  header.writeUInt32LE(36 + dataSize, 4)
  header.write('WAVEfmt ', 8, 'ascii')
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(CHANNELS, 22)
  header.writeUInt32LE(SAMPLE_RATE, 24)
  header.writeUInt32LE(SAMPLE_RATE * blockAlign, 28)
  header.writeUInt16LE(blockAlign, 32)
  header.writeUInt16LE(BIT_DEPTH, 34)
  header.write('data', 36, 'ascii')
  header.writeUInt32LE(dataSize, 40)
  return header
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
