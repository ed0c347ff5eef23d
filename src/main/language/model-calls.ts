import { ErrorCode, VyraError } from '../../shared/errors.ts'

type AbortCause = 'timeout' | 'cancelled'

/** One request in flight. The first cause that stops it is the one its caller hears of. */
export interface ModelCall {
  readonly signal: AbortSignal
  readonly abortCause: AbortCause | null
  /** Something came: the time limit begins anew. */
  heard(): void
  abort(cause: AbortCause): void
  close(): void
}

/** Timers hold 32 bits; a longer limit would end the request at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

/** The requests in flight of one client, each with its caller's signal and a limit of the time without an answer. */
export class ModelCalls {
  readonly #open = new Set<ModelCall>()
  readonly #onChange: () => void

  constructor(onChange: () => void = () => {}) {
    this.#onChange = onChange
  }

  get size(): number {
    return this.#open.size
  }

  /** The time limit covers a stream's consumer, too. */
  begin(callerSignal: AbortSignal | undefined, timeoutMs: number): ModelCall {
    const controller = new AbortController()
    let abortCause: AbortCause | null = null
    const abort = (cause: AbortCause) => {
      if (abortCause) return
      abortCause = cause
      controller.abort()
    }
    const onCallerAbort = () => abort('cancelled')
    const timer = setTimeout(abort, Math.min(timeoutMs, LONGEST_TIMER_MS), 'timeout')
    const call: ModelCall = {
      signal: controller.signal,
      get abortCause() {
        return abortCause
      },
      heard: () => void timer.refresh(),
      abort,
      close: () => {
        clearTimeout(timer)
        callerSignal?.removeEventListener('abort', onCallerAbort)
        if (this.#open.delete(call)) this.#onChange()
      },
    }
    this.#open.add(call)
    this.#onChange()
    if (callerSignal?.aborted) onCallerAbort()
    else callerSignal?.addEventListener('abort', onCallerAbort, { once: true })
    return call
  }

  /** Answers whether there was anything to cancel. */
  cancelAll(): boolean {
    const calls = [...this.#open]
    for (const call of calls) call.abort('cancelled')
    return calls.length > 0
  }
}

export function resolveTimeoutMs(given: number | undefined, fallback: number): number {
  return positiveInteger('timeoutMs', given, fallback)
}

export function resolveMaxTokens(given: number | undefined, fallback: number, ceiling: number): number {
  return Math.min(positiveInteger('maxTokens', given, fallback), ceiling)
}

function positiveInteger(name: string, given: number | undefined, fallback: number): number {
  const value = given ?? fallback
  if (Number.isSafeInteger(value) && value > 0) return value
  throw new VyraError(ErrorCode.LLMProcessingFailed, `${name} must be a positive safe integer`)
}
