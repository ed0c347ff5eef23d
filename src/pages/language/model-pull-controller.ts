import { type Failure, type IPCResult, unsentFailure } from '../../shared/errors.ts'
import type { ModelPullProgress } from '../../shared/language/types.ts'
import { Observable } from '../observable.ts'

type PullProgress = Pick<ModelPullProgress, 'status' | 'percent' | 'completed' | 'total'>

interface ModelPullError {
  modelId: string
  stage: 'pull' | 'select'
  failure: Failure
}

export interface ModelPullSnapshot {
  /** Stays for a moment after a success, so that the user sees the full bar. */
  pullingModelId: string | null
  progress: PullProgress
  error: ModelPullError | null
}

type ModelPullOutcome = 'busy' | 'failed' | 'pulled' | 'selected'

export interface ModelPullPort {
  /** Answers when the download has ended. */
  pullModel(modelId: string): Promise<IPCResult<unknown>>
  setModel(modelId: string): Promise<IPCResult<unknown>>
  persistModelId(modelId: string): Promise<IPCResult<unknown>>
  onPullProgress(listener: (progress: ModelPullProgress) => void): () => void
}

interface ModelPullOptions {
  /** The models whose downloads it shows, whichever view has begun them. */
  models?: readonly string[]
  /** Whether a downloaded model becomes the active one. */
  autoSelect?: boolean
  settleDelayMs?: number
  schedule?: (work: () => void, delayMs: number) => unknown
}

const EMPTY_PULL_PROGRESS: PullProgress = Object.freeze({ status: '', percent: 0, completed: 0, total: 0 })

/** Downloads one model at a time into the local model server. */
export class OllamaModelPullController extends Observable<ModelPullSnapshot> {
  readonly #port: ModelPullPort
  readonly #options: Required<ModelPullOptions>
  /** The model whose request hasn't answered: only its progress counts. */
  #inFlightModelId: string | null = null
  #onPulled: ((modelId: string) => void) | undefined

  constructor(port: ModelPullPort, options: ModelPullOptions = {}) {
    super({ pullingModelId: null, progress: EMPTY_PULL_PROGRESS, error: null })
    this.#port = port
    const schedule = (work: () => void, delayMs: number) => setTimeout(work, delayMs)
    this.#options = { models: [], autoSelect: false, settleDelayMs: 1200, schedule, ...options }
  }

  setOnPulled(onPulled: ((modelId: string) => void) | undefined): void {
    this.#onPulled = onPulled
  }

  readonly handleProgress = ({ modelId, status, percent, completed, total }: ModelPullProgress): void => {
    // Who asks for a download that is running joins it, and so hears of its end.
    if (this.#options.models.includes(modelId) && status !== 'success') void this.pull(modelId)
    if (modelId !== this.#inFlightModelId) return
    this.publish({ progress: { status, percent: clampPercent(percent), completed, total } })
  }

  /** Follows the progress until the answered function is called. */
  readonly attach = (): (() => void) => this.#port.onPullProgress(this.handleProgress)

  readonly clearError = (): void => {
    if (this.getState().error !== null) this.publish({ error: null })
  }

  readonly pull = async (modelId: string): Promise<ModelPullOutcome> => {
    if (this.getState().pullingModelId !== null) return 'busy'
    this.#inFlightModelId = modelId
    this.publish({ pullingModelId: modelId, progress: EMPTY_PULL_PROGRESS, error: null })
    const failure = await failureOf(() => this.#port.pullModel(modelId))
    this.#inFlightModelId = null
    if (failure !== null) {
      const error = { modelId, stage: 'pull', failure } as const
      this.publish({ pullingModelId: null, progress: EMPTY_PULL_PROGRESS, error })
      return 'failed'
    }
    let outcome: ModelPullOutcome = 'pulled'
    if (this.#options.autoSelect) outcome = (await this.select(modelId)) ? 'selected' : 'failed'
    this.publish({ progress: { ...this.getState().progress, status: 'success', percent: 100 } })
    this.#options.schedule(() => {
      this.publish({ pullingModelId: null, progress: EMPTY_PULL_PROGRESS })
      this.#onPulled?.(modelId)
    }, this.#options.settleDelayMs)
    return outcome
  }

  readonly select = async (modelId: string): Promise<boolean> => {
    const failure =
      (await failureOf(() => this.#port.setModel(modelId))) ??
      (await failureOf(() => this.#port.persistModelId(modelId)))
    if (failure !== null) this.publish({ error: { modelId, stage: 'select', failure } })
    else if (this.getState().error?.modelId === modelId) this.clearError()
    return failure === null
  }
}

/** Null for a success; a request that throws fails like any other. */
async function failureOf(request: () => Promise<IPCResult<unknown>>): Promise<Failure | null> {
  try {
    const answer = await request()
    return answer.success ? null : answer.error
  } catch (thrown) {
    return unsentFailure(thrown)
  }
}

function clampPercent(percent: number): number {
  return Number.isFinite(percent) ? Math.min(100, Math.max(0, Math.floor(percent))) : 0
}
