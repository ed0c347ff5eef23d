import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readScript } from './script.ts'

export type Slot = 'primary' | 'aux'

interface Download {
  status: 'running' | 'done' | 'cancelled'
  percent: number
  began: number
  finished: Promise<void>
}

/** What a download reports; the files themselves are tiny. */
const MODEL_BYTES = 1_600_000_000
const STEPS = 20

/** The two model slots and the folder of models, of which "model.bin" is all that anyone looks at. */
export class Models {
  private readonly folder: string
  private readonly slots: Record<Slot, string | null> = { primary: null, aux: null }
  private download: Download | null = null

  constructor(folder: string) {
    this.folder = folder
  }

  isLoaded(modelId: string | undefined): boolean {
    return modelId ? Object.values(this.slots).includes(modelId) : this.slots.primary !== null
  }

  /** A request that names no model means the first slot's. */
  inUse(modelId: string | undefined): string {
    return modelId ?? this.slots.primary ?? ''
  }

  isPresent(modelId: string): boolean {
    return existsSync(join(this.folder, modelId, 'model.bin'))
  }

  async load(modelId: string, slot: Slot): Promise<void> {
    if (!this.isPresent(modelId)) {
      await this.download?.finished
      this.startDownload(modelId)
      await this.download?.finished
    }
    this.slots[slot] = modelId
  }

  unload(slot: Slot): void {
    this.slots[slot] = null
  }

  get isDownloading(): boolean {
    return this.download?.status === 'running'
  }

  startDownload(modelId: string): void {
    const { promise, resolve } = Promise.withResolvers<void>()
    const download: Download = { status: 'running', percent: 0, began: Date.now(), finished: promise }
    this.download = download
    const step = setInterval(
      () => {
        if (download.status === 'running') download.percent += 100 / STEPS
        if (download.percent >= 100) {
          this.place(modelId)
          download.status = 'done'
        }
        if (download.status === 'running') return
        clearInterval(step)
        resolve()
      },
      (readScript().downloadMs ?? 2_000) / STEPS,
    )
  }

  cancelDownload(): void {
    if (this.download?.status === 'running') this.download.status = 'cancelled'
  }

  downloadStatus(): Record<string, unknown> {
    const { status = 'idle', percent = 0, began = 0 } = this.download ?? {}
    const downloaded = Math.round((MODEL_BYTES * percent) / 100)
    return {
      status,
      percent,
      downloaded_bytes: downloaded,
      total_bytes: MODEL_BYTES,
      bytes_per_second: Math.round(downloaded / Math.max(0.001, (Date.now() - began) / 1000)),
    }
  }

  /** Under another name first, so that a killed engine leaves no half model. */
  private place(modelId: string): void {
    const unfinished = join(this.folder, `${modelId}.part`)
    rmSync(unfinished, { recursive: true, force: true })
    mkdirSync(unfinished, { recursive: true })
    writeFileSync(join(unfinished, 'model.bin'), 'The stand-in engine needs no model.\n')
    rmSync(join(this.folder, modelId), { recursive: true, force: true })
    renameSync(unfinished, join(this.folder, modelId))
  }
}
