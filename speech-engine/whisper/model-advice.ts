import { totalmem } from 'node:os'
import { bindings, findsGraphicsCard } from './binding-process.ts'
import { isWorkerBeingBuilt, measureProcessor } from './worker-process.ts'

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

/** The best model that this machine carries with ease. */
export async function adviseModel(threads: number): Promise<string> {
  const seconds = (await hasGraphicsCard()) ? 0 : ((await measureProcessor(threads)) ?? guessProcessor(threads))
  return bestModel(seconds, totalmem())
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
