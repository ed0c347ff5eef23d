import { statSync } from 'node:fs'
import { bindings, findsGraphicsCard, startBinding } from './binding-process.ts'
import { type StartOptions, UnreadableModel, type WhisperProcess } from './whisper-process.ts'
import { isWorkerBuilt } from './worker-connection.ts'
import { startWorker } from './worker-process.ts'

const LEAST_PATIENCE_MS = 20_000
/** Slower than any disk that a model is of use on; the largest one still has its end before its caller gives up. */
const BYTES_PER_MS = 36_000

type Build = (file: string, options: StartOptions) => Promise<WhisperProcess>

/** Loads a model in the fastest build of Whisper that runs here. */
export async function startWhisper(
  file: string,
  options: Omit<StartOptions, 'signal'>,
  patienceMs = LEAST_PATIENCE_MS + statSync(file).size / BYTES_PER_MS,
): Promise<WhisperProcess> {
  let failure = new Error('Whisper has no build for this system')
  for (const build of await builds()) {
    const tooLong = new AbortController()
    const timer = setTimeout(() => tooLong.abort(), patienceMs)
    try {
      return await build(file, { ...options, signal: tooLong.signal })
    } catch (thrown) {
      failure = thrown as Error
      if (thrown instanceof UnreadableModel) throw failure
    } finally {
      clearTimeout(timer)
    }
  }
  throw failure
}

async function builds(): Promise<Build[]> {
  const { plain, vulkan } = bindings()
  return [
    ...(vulkan && (await findsGraphicsCard(vulkan)) ? [startBinding(vulkan)] : []),
    ...(isWorkerBuilt() ? [startWorker] : []),
    ...(plain ? [startBinding(plain)] : []),
  ]
}
