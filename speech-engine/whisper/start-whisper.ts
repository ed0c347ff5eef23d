import { bindings, findsGraphicsCard, startBinding } from './binding-process.ts'
import { type StartOptions, UnreadableModel, type WhisperProcess } from './whisper-process.ts'
import { isWorkerBuilt, startWorker } from './worker-process.ts'

/** Loads a model in the fastest build of Whisper that runs here. */
export async function startWhisper(file: string, options: StartOptions): Promise<WhisperProcess> {
  let failure = new Error('Whisper has no build for this system')
  for (const start of await builds()) {
    try {
      return await start(file, options)
    } catch (thrown) {
      failure = thrown as Error
      if (thrown instanceof UnreadableModel) break
    }
  }
  throw failure
}

async function builds() {
  const { plain, vulkan } = bindings()
  return [
    ...(vulkan && (await findsGraphicsCard(vulkan)) ? [startBinding(vulkan)] : []),
    ...(isWorkerBuilt() ? [startWorker] : []),
    ...(plain ? [startBinding(plain, isWorkerBuilt)] : []),
  ]
}
