/**
 * Holds one Whisper model in a ready build from npm. A process of its own, since loading blocks it for seconds,
 * nothing but its end stops a transcription, and a fault in native code takes only this one along.
 */
import { createHook } from 'node:async_hooks'
import { createRequire } from 'node:module'
import type { Heard, Job } from './whisper-process.ts'

export type Report = { kind: 'loaded' } | { kind: 'heard'; id: number; heard: Heard } | { kind: 'failed'; id: number }

interface WhisperContext {
  transcribeData(pcm: ArrayBuffer, options: Record<string, unknown>): { promise: Promise<Heard> }
}
interface Binding {
  WhisperContext: new (options: { filePath: string; useGpu: boolean }) => WhisperContext
}

const [file = '', binding = ''] = process.argv.slice(2)
const { WhisperContext } = createRequire(import.meta.url)(binding) as Binding

/** What the transcription that is just being started has set going. */
let starting: number[] | null = null
const running = new Map<number, () => void>()
/** The binding leaves the promise of a failed transcription open: only the end of its work tells. */
createHook({
  init(id) {
    starting?.push(id)
  },
  after(id) {
    const ended = running.get(id)
    running.delete(id)
    if (ended) setImmediate(ended)
  },
}).enable()

function transcribe(context: WhisperContext, { pcm, language, prompt, threads }: Job): Promise<Heard> {
  return new Promise((resolve, reject) => {
    // The binding takes a whole buffer, and an even number of bytes.
    const samples = new Uint8Array(pcm.subarray(0, pcm.length & ~1)).buffer
    const own: number[] = []
    starting = own
    const { promise } = context.transcribeData(samples, {
      language,
      prompt,
      maxThreads: threads,
      // What was just said misleads it, and without a limit it is told that.
      maxContext: prompt ? undefined : 0,
      // With so little to write down it only finds the language.
      duration: language === 'auto' ? 1 : undefined,
    })
    starting = null
    for (const id of own) running.set(id, () => reject(new Error('The transcription failed')))
    promise.then(resolve, reject)
  })
}

const report = (message: Report) => void process.send?.(message)
// On a Mac with Intel's processor, Metal ends the process or makes it invent words.
const useGpu = `${process.platform}-${process.arch}` !== 'darwin-x64'
const context = new WhisperContext({ filePath: file, useGpu })
report({ kind: 'loaded' })

process.on('message', async (job: Job & { id: number }) => {
  try {
    report({ kind: 'heard', id: job.id, heard: await transcribe(context, job) })
  } catch {
    report({ kind: 'failed', id: job.id })
  }
})
// An orderly exit would wait for the transcription that runs.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
