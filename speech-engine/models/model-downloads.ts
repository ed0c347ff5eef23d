/** Resolves when the model is in its place. */
export type Transfer = (
  signal: AbortSignal,
  tell: (progress: { downloaded: number; total: number }) => void,
) => Promise<void>

interface Download {
  status: 'running' | 'done' | 'cancelled' | 'error'
  message?: string
  downloaded: number
  total: number
  /** What was there before this download began is no measure of its speed. */
  first: { at: number; downloaded: number } | null
  cancelling: AbortController
  ended: Promise<void>
}

/** One download at a time, and what becomes of the last one. */
export class ModelDownloads {
  #last: Download | null = null

  get isRunning(): boolean {
    return this.#last?.status === 'running'
  }

  start(run: Transfer): void {
    const cancelling = new AbortController()
    const download: Download = {
      status: 'running',
      downloaded: 0,
      total: 0,
      first: null,
      cancelling,
      ended: Promise.resolve(),
    }
    this.#last = download
    download.ended = run(cancelling.signal, (progress) => {
      download.first ??= { at: Date.now(), downloaded: progress.downloaded }
      Object.assign(download, progress)
    }).then(
      () => {
        download.status = 'done'
      },
      (thrown: Error) => {
        download.status = cancelling.signal.aborted ? 'cancelled' : 'error'
        download.message = thrown.message
      },
    )
  }

  cancel(): void {
    this.#last?.cancelling.abort()
  }

  /** Resolves when the running download has ended, whatever its end. */
  async ended(): Promise<void> {
    await this.#last?.ended
  }

  /** Why the last download left no model. */
  get failure(): string | undefined {
    return this.#last?.message
  }

  describe(): Record<string, unknown> {
    const { status = 'idle', downloaded = 0, total = 0, first, message } = this.#last ?? {}
    const seconds = first ? (Date.now() - first.at) / 1000 : 0
    return {
      status,
      // Its digest is still to be checked when the last byte has come.
      percent: status === 'done' ? 100 : total ? Math.min(99, Math.floor((100 * downloaded) / total)) : 0,
      downloaded_bytes: downloaded,
      total_bytes: total,
      bytes_per_second: first && seconds > 0 ? Math.round((downloaded - first.downloaded) / seconds) : 0,
      ...(message && { message }),
    }
  }
}
