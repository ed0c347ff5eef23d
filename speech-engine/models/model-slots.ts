import { existsSync, statSync } from 'node:fs'
import { totalmem } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import type { Recogniser } from '../recogniser.ts'
import { isScripted, scriptedRecogniser, scriptedTransfer } from '../steering.ts'
import { WhisperModel } from '../whisper/whisper-model.ts'
import { UnreadableModel } from '../whisper/whisper-process.ts'
import { downloadModel, setAside } from './model-download.ts'
import { ModelDownloads } from './model-downloads.ts'
import { addressesOf, holdsModel, modelFile } from './model-files.ts'

const DAMAGED = 'The speech model is damaged. Please download it again'

const causeOf = (thrown: unknown) => (thrown instanceof Error ? thrown.message : String(thrown))

export type Slot = 'primary' | 'aux'

/** Why a model can't be had, for programs that tell their users. */
export class ModelRefusal extends Error {
  readonly reason: 'memory' | 'damaged' | 'download'
  constructor(reason: ModelRefusal['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

interface Loaded {
  modelId: string
  recogniser: Recogniser
}

/** The two models that can be in use at once, and the folder that they come from. */
export class ModelSlots {
  readonly downloads = new ModelDownloads()
  readonly #folder: string
  readonly #slots: Partial<Record<Slot, Loaded>> = {}
  /** Two loads at once would need the memory of both. */
  #loading: Promise<unknown> = Promise.resolve()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Dictation's own where no model is named. */
  find(modelId: string | undefined): Recogniser | undefined {
    if (!modelId) return this.#slots.primary?.recogniser
    return Object.values(this.#slots).find((loaded) => loaded.modelId === modelId)?.recogniser
  }

  get usesGraphicsCard(): boolean {
    return Object.values(this.#slots).some(({ recogniser }) => recogniser.usesGraphicsCard)
  }

  isPresent(modelId: string): boolean {
    const file = modelFile(this.#folder, modelId)
    return isScripted ? existsSync(file) : holdsModel(file)
  }

  startDownload(modelId: string): void {
    const file = modelFile(this.#folder, modelId)
    const addresses = addressesOf(modelId)
    this.downloads.start(
      isScripted ? scriptedTransfer(file) : (signal, tell) => downloadModel(addresses, file, signal, tell),
    )
  }

  load(modelId: string, slot: Slot): Promise<void> {
    const load = this.#loading.then(() => this.#load(modelId, slot))
    this.#loading = load.catch(() => {})
    return load
  }

  unload(slot: Slot): void {
    this.#slots[slot]?.recogniser.close()
    delete this.#slots[slot]
  }

  async #load(modelId: string, slot: Slot): Promise<void> {
    if (this.#slots[slot]?.modelId === modelId) return
    await this.#fetchMissing(modelId)
    // The memory of the last one may be needed for the next.
    this.unload(slot)
    this.#slots[slot] = { modelId, recogniser: await this.#open(modelId, slot) }
  }

  async #fetchMissing(modelId: string): Promise<void> {
    if (this.isPresent(modelId)) return
    await this.downloads.ended()
    if (this.isPresent(modelId)) return
    const file = modelFile(this.#folder, modelId)
    if (existsSync(file)) {
      // Whoever put it there expects words now, not after a download.
      setAside(file)
      throw new ModelRefusal('damaged', DAMAGED)
    }
    this.startDownload(modelId)
    await this.downloads.ended()
    if (!this.isPresent(modelId)) throw new Error(`The model could not be downloaded: ${this.downloads.failure}`)
  }

  async #open(modelId: string, slot: Slot): Promise<Recogniser> {
    if (isScripted) return scriptedRecogniser()
    const file = modelFile(this.#folder, modelId)
    if (!(await fitsIntoMemory(file))) {
      throw new ModelRefusal('memory', 'The speech model needs more memory than is free')
    }
    try {
      return await WhisperModel.load(modelId, file, slot === 'primary')
    } catch (thrown) {
      if (thrown instanceof UnreadableModel) {
        setAside(file)
        throw new ModelRefusal('damaged', DAMAGED)
      }
      throw new Error(`The speech model can't be loaded: it is damaged, or needs more memory (${causeOf(thrown)})`)
    }
  }
}

/** The last model's process takes a moment to give its memory back. */
const MEMORY_TRIES = 10
const MEMORY_PAUSE_MS = 200

/** Beyond it the system would end this program or others, or stand still for minutes. */
async function fitsIntoMemory(file: string): Promise<boolean> {
  const { size } = statSync(file)
  for (let tries = 1; ; tries++) {
    // A Mac counts only what nobody has ever used as free.
    if (size < (process.platform === 'darwin' ? totalmem() : process.availableMemory())) return true
    if (tries === MEMORY_TRIES) return false
    await delay(MEMORY_PAUSE_MS)
  }
}
