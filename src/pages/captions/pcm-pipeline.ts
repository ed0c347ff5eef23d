const TARGET_SAMPLE_RATE = 16_000
/** 256 ms. */
const PROCESSOR_BUFFER_SIZE = 4096

export const NO_AUDIO_TRACK = 'No audio track in loopback stream'

export interface PcmPipeline {
  close(): void
}

/** Hands a stream's sound on in blocks of 16-bit samples, mixed down to one channel. */
export function createBrowserPcmPipeline(stream: MediaStream, onPcm: (pcm: Uint8Array) => void): PcmPipeline {
  const [track] = stream.getAudioTracks()
  if (!track) throw new Error(NO_AUDIO_TRACK)
  const context = new AudioContext({ sampleRate: TARGET_SAMPLE_RATE })
  const closeContext = () => void context.close().catch(() => undefined)
  try {
    const source = context.createMediaStreamSource(new MediaStream([track]))
    const processor = context.createScriptProcessor(PROCESSOR_BUFFER_SIZE, 1, 1)
    processor.onaudioprocess = ({ inputBuffer }) => onPcm(float32ToPcm16(inputBuffer.getChannelData(0)))
    source.connect(processor)
    // A node that leads nowhere isn't run; it adds only silence there.
    processor.connect(context.destination)
    return {
      close() {
        processor.onaudioprocess = null
        processor.disconnect()
        source.disconnect()
        closeContext()
      },
    }
  } catch (thrown) {
    closeContext()
    throw thrown
  }
}

export function float32ToPcm16(samples: Float32Array): Uint8Array {
  const pcm = new DataView(new ArrayBuffer(samples.length * 2))
  samples.forEach((sample, index) => {
    const limited = Math.min(1, Math.max(-1, sample))
    pcm.setInt16(index * 2, limited * (limited < 0 ? 32_768 : 32_767), true)
  })
  return new Uint8Array(pcm.buffer)
}
