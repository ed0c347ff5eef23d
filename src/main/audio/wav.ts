import { AUDIO_FORMAT } from '../../shared/constants.ts'

export const PCM16_MONO_16K_BYTES_PER_SECOND = 32_000
/** Of the same audio. */
export const BYTES_PER_MS = PCM16_MONO_16K_BYTES_PER_SECOND / 1000

export const WAV_HEADER_BYTES = 44
/** The header counts the file's remaining bytes in 32 bits. */
export const MAX_WAV_DATA_BYTES = 0xffff_ffff - 36

interface PcmFormat {
  sampleRate: number
  channels: number
  bitsPerSample: number
}

const RECORDED: PcmFormat = {
  sampleRate: AUDIO_FORMAT.SAMPLE_RATE,
  channels: AUDIO_FORMAT.CHANNELS,
  bitsPerSample: AUDIO_FORMAT.BIT_DEPTH,
}

/** Takes audio as the recorder delivers it, unless told otherwise. */
export function pcmToWav(
  pcm: Uint8Array,
  sampleRate = RECORDED.sampleRate,
  channels = RECORDED.channels,
  bitsPerSample = RECORDED.bitsPerSample,
): Buffer<ArrayBuffer> {
  const wav = Buffer.alloc(WAV_HEADER_BYTES + pcm.length)
  writeHeader(wav, pcm.length, { sampleRate, channels, bitsPerSample })
  wav.set(pcm, WAV_HEADER_BYTES)
  return wav
}

/** Fills the first 44 bytes and answers the same buffer. */
export function writeWavHeader16kMonoPcm16<Header extends Buffer>(header: Header, dataSize: number): Header {
  writeHeader(header, dataSize, RECORDED)
  return header
}

function writeHeader(header: Buffer, dataSize: number, { sampleRate, channels, bitsPerSample }: PcmFormat): void {
  if (!Number.isInteger(dataSize) || dataSize < 0 || dataSize > MAX_WAV_DATA_BYTES) {
    throw new RangeError(`WAV data size exceeds uint32 RIFF limit (0..${MAX_WAV_DATA_BYTES}): ${dataSize}`)
  }
  const blockAlign = (channels * bitsPerSample) / 8
  header.write('RIFF', 0, 'ascii')
  header.writeUInt32LE(36 + dataSize, 4)
  header.write('WAVEfmt ', 8, 'ascii')
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(channels, 22)
  header.writeUInt32LE(sampleRate, 24)
  header.writeUInt32LE(sampleRate * blockAlign, 28)
  header.writeUInt16LE(blockAlign, 32)
  header.writeUInt16LE(bitsPerSample, 34)
  header.write('data', 36, 'ascii')
  header.writeUInt32LE(dataSize, 40)
}

/** A short 440 Hz tone for connection tests. */
export function createProbeWav(durationMs = 500, sampleRate = RECORDED.sampleRate): Buffer<ArrayBuffer> {
  const samples = Math.floor((sampleRate * durationMs) / 1000)
  const pcm = Buffer.alloc(samples * 2)
  for (let index = 0; index < samples; index++) {
    const value = Math.floor(Math.sin((2 * Math.PI * 440 * index) / sampleRate) * 8000)
    pcm.writeInt16LE(value, index * 2)
  }
  return pcmToWav(pcm, sampleRate)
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
