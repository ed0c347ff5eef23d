import { availableParallelism, totalmem } from 'node:os'
import { bindings, findsGraphicsCard } from './binding-process.ts'
import { isWorkerBeingBuilt, measureProcessor } from './worker-connection.ts'

/** Nobody waits longer for a sentence of five seconds. */
const PATIENCE_SECONDS = 2

/** From the best to the fastest; `work` is how often the measured product fits into the time for such a sentence. */
const MODELS = [
  { id: 'large-v3-turbo', bytes: 1.6e9, work: 600 },
  { id: 'medium', bytes: 1.5e9, work: 280 },
  { id: 'small', bytes: 0.47e9, work: 85 },
  { id: 'base', bytes: 0.14e9, work: 36 },
  { id: 'tiny', bytes: 0.08e9, work: 0 },
]
/** What the measured product takes one thread of a usual processor. */
const USUAL_SECONDS = 0.04
/** Other programs need memory too, and previews take the model's a second time. */
const SHARE_OF_MEMORY = 0.25

/** Other programs take some of them. */
const SHARE_OF_PROCESSORS = Math.max(1, Math.min(8, Math.ceil(availableParallelism() / 2)))

/** The best model that this machine carries with ease. */
export async function adviseModel(): Promise<string> {
  const seconds = (await hasGraphicsCard()) ? 0 : ((await measureProcessors()) ?? guessProcessor(SHARE_OF_PROCESSORS))
  return bestModel(seconds, totalmem())
}

/** One thread finds a free processor also while others are busy, so that the advice is the same at any moment. */
async function measureProcessors(): Promise<number | undefined> {
  const seconds = await measureProcessor(1)
  return seconds && seconds / SHARE_OF_PROCESSORS
}

/** Without our own build of Whisper nothing can be measured, and the ready one is slow. */
function guessProcessor(threads: number): number {
  return isWorkerBeingBuilt() ? USUAL_SECONDS / threads : PATIENCE_SECONDS / 50
}

export function bestModel(secondsOfProduct: number, memory: number): string {
  const isCarried = ({ bytes, work }: (typeof MODELS)[number]) =>
    bytes < memory * SHARE_OF_MEMORY && work * secondsOfProduct < PATIENCE_SECONDS
  return MODELS.find(isCarried)?.id ?? 'tiny'
}

async function hasGraphicsCard(): Promise<boolean> {
  if (process.platform === 'darwin') return process.arch === 'arm64'
  const { vulkan } = bindings()
  return vulkan !== undefined && findsGraphicsCard(vulkan)
}
