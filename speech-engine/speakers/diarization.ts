import { fork } from 'node:child_process'
import { existsSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { downloadModel } from '../models/model-download.ts'
import { speakerModel } from '../models/model-files.ts'
import { ModelRefusal } from '../models/model-slots.ts'

export interface Turn {
  /** Seconds from the start of the recording. */
  start: number
  end: number
  speaker: number
}

export interface Question {
  /** 16 kHz, mono, 16 bits. */
  pcm: Uint8Array
  segmentation: string
  embedding: string
  /** 0 when nobody has said. */
  speakers: number
  threads: number
}

/** Who speaks when in a recording. The models for that, 44 MB, are fetched the first time. */
export async function tellSpeakersApart(
  folder: string,
  wav: Buffer,
  speakers: number,
  caller: AbortSignal,
): Promise<Turn[]> {
  const pcm = samplesOf(wav)
  const models = [speakerModel(folder, 'segmentation'), speakerModel(folder, 'embedding')] as const
  for (const { path, addresses } of models) {
    if (existsSync(path)) continue
    await downloadModel(addresses, path, caller, () => {}).catch(({ message }: Error) => {
      throw new ModelRefusal('download', message)
    })
  }
  const [segmentation, embedding] = models.map(({ path }) => path) as [string, string]
  const threads = Math.max(1, Math.floor(availableParallelism() / 2))
  return ask({ pcm, segmentation, embedding, speakers, threads }, caller)
}

function ask(question: Question, caller: AbortSignal): Promise<Turn[]> {
  return new Promise((resolve, reject) => {
    const worker = fork(join(import.meta.dirname, 'worker.ts'), {
      serialization: 'advanced',
      signal: caller,
      killSignal: 'SIGKILL',
    })
    worker.once('message', (turns) => resolve(turns as Turn[]))
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error("The speakers of this recording can't be told apart")))
    worker.send(question)
  })
}

function samplesOf(wav: Buffer): Buffer {
  const data = wav.indexOf('data', 12, 'latin1')
  if (wav.toString('latin1', 0, 4) !== 'RIFF' || data === -1) throw new Error('The recording is no WAV file')
  return wav.subarray(data + 8)
}
