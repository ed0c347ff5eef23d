import { setTimeout as pause } from 'node:timers/promises'
import { causeOf } from '../../shared/errors.ts'
import { SUGGESTION_DEFAULTS } from '../../shared/suggestions/policy.ts'
import type { TypedContext } from '../../shared/typing/typed-context.ts'
import { getLocalLLMService } from '../language/local-llm-service.ts'
import { LOCAL_LLM_KEEP_ALIVE } from '../language/model-residency.ts'
import { getLogger } from '../system/logger.ts'
import { steadyNow } from '../system/steady-clock.ts'
import { BELIEVED_WARM_MS, ModelWarmTracker } from './model-warmth.ts'
import { needsWarmModel, resolveModel } from './suggestion-settings.ts'

const ATTEMPTS = 16
const RETRY_MS = 2000
/** While the user types, the model's stay is prolonged once no more than this is left of it. */
const REFRESH_BELOW_MS = 240_000
const REFRESH_INTERVAL_MS = 60_000
export const WARM_UP_BACK_OFF_MS = SUGGESTION_DEFAULTS.minIntervalMs

const log = getLogger('SuggestionService')

interface WarmUpOptions {
  /** Without telling the user. */
  isSilent?: boolean
  forTypos?: boolean
}

interface KeeperPorts {
  /** `isSeen`: the user asked for it, or waits for it. */
  onStart(isSeen: boolean): void
  onFailure(message: string): void
  onEnd(): void
}

/** Has the model in memory by the time the user pauses: loading it takes longer than a suggestion may. */
export class ModelKeeper {
  readonly warmth = new ModelWarmTracker({
    residentUntil: (model) => getLocalLLMService().residency.residentUntil(model),
  })
  readonly #ports: KeeperPorts
  #running: { abort: AbortController; done: Promise<void> } | null = null
  #refreshedAt = 0

  constructor(ports: KeeperPorts) {
    this.#ports = ports
  }

  get isStarting(): boolean {
    return this.#running !== null
  }

  /** Joins a start that is under way. Never fails. */
  warmUp({ isSilent = false, forTypos = false }: WarmUpOptions = {}): Promise<void> {
    if (!resolveModel() || !needsWarmModel({ forTypos })) return Promise.resolve()
    if (this.#running) return this.#running.done
    const abort = new AbortController()
    const running = { abort, done: Promise.resolve() }
    this.#running = running
    this.#ports.onStart(!isSilent)
    running.done = this.#loadWhenPossible(abort.signal, forTypos).finally(() => {
      if (this.#running !== running) return
      this.#running = null
      this.#ports.onEnd()
    })
    return running.done
  }

  cancel(): void {
    this.#running?.abort.abort()
    this.#running = null
  }

  /** For each text being typed. */
  keepWarm({ typedRecently, isEditable, isPassword }: TypedContext, now: number, isBusy: boolean): void {
    if (!typedRecently || !isEditable || isPassword || isBusy || this.#running) return
    const model = resolveModel()
    if (!model || !needsWarmModel({ forTypos: true }) || !getLocalLLMService().isAvailable()) return
    if (!this.warmth.isWarm(model, now)) {
      if (this.warmth.isBackingOff(model, now, WARM_UP_BACK_OFF_MS)) return
      log.info(`타이핑 감지 — 식은 제안 모델을 미리 올린다 (model=${model})`)
      void this.warmUp({ isSilent: true, forTypos: true })
      return
    }
    const isDue = this.warmth.warmUntil - now <= REFRESH_BELOW_MS
    if (!isDue || now - this.#refreshedAt < REFRESH_INTERVAL_MS) return
    this.#refreshedAt = now
    this.#touch(model).then(
      () => log.debug(`제안 모델 유지 시간 연장 (model=${model})`),
      (thrown) => log.debug(`제안 모델 유지 연장 실패: ${causeOf(thrown)}`),
    )
  }

  async #loadWhenPossible(signal: AbortSignal, forTypos: boolean): Promise<void> {
    for (let attempt = 1; !getLocalLLMService().isAvailable(); attempt += 1) {
      if (attempt === ATTEMPTS) return
      await pause(RETRY_MS, undefined, { signal, ref: false }).catch(() => undefined)
      if (signal.aborted || !needsWarmModel({ forTypos })) return
    }
    const model = resolveModel()
    if (!model) return
    try {
      await this.#touch(model, signal)
      log.info(`제안 모델 워밍업 완료 (model=${model})`)
    } catch (thrown) {
      if (signal.aborted) return
      log.warn(`제안 모델 워밍업 실패: ${causeOf(thrown)}`)
      this.warmth.noteWarmUpFailure(model, steadyNow())
      this.#ports.onFailure(`warm-up: ${causeOf(thrown)}`)
    }
  }

  /** Any request loads the model and prolongs its stay; this is the smallest. */
  async #touch(model: string, signal?: AbortSignal): Promise<void> {
    const answer = getLocalLLMService().streamGenerate('hi', {
      model,
      maxTokens: 1,
      temperature: 0,
      keepAlive: LOCAL_LLM_KEEP_ALIVE,
      signal,
    })
    for await (const _ of answer) signal?.throwIfAborted()
    this.warmth.noteWarm(model, steadyNow() + BELIEVED_WARM_MS)
  }
}
