/** Tells the speakers of one recording apart and ends; a process of its own, since it computes for minutes without a pause. */
import { createRequire } from 'node:module'
import type { Question, Turn } from './diarization.ts'

interface Binding {
  OfflineSpeakerDiarization: new (options: Record<string, unknown>) => { process(samples: Float32Array): Turn[] }
}

const { OfflineSpeakerDiarization } = createRequire(import.meta.url)('sherpa-onnx-node') as Binding

process.once('message', ({ pcm, segmentation, embedding, speakers, threads }: Question) => {
  const diarization = new OfflineSpeakerDiarization({
    segmentation: { pyannote: { model: segmentation }, numThreads: threads },
    embedding: { model: embedding, numThreads: threads },
    // Without a number, voices that differ less than this count as one.
    clustering: { numClusters: speakers || -1, threshold: 0.5 },
    minDurationOn: 0.2,
    minDurationOff: 0.5,
  })
  const words = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength)
  const samples = new Float32Array(Math.floor(pcm.length / 2))
  for (let index = 0; index < samples.length; index++) samples[index] = words.getInt16(index * 2, true) / 32_768
  process.send?.(diarization.process(samples), () => process.exit())
})
