import type { KeepAlive } from './types.ts'

/** The server's own choice, assumed where a request says nothing that can be read. */
const OLLAMA_DEFAULT_KEEP_ALIVE_MS = 300_000
/** What requests of ours ask for unless their caller says otherwise ("10m"). */
export const LOCAL_LLM_KEEP_ALIVE_MS = 600_000
export const LOCAL_LLM_KEEP_ALIVE = '10m'

const UNIT_MS = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }

/** The local server doesn't tell when it unloads a model; this keeps our own estimate. */
export class ModelResidencyLedger {
  readonly #expiresAt = new Map<string, number>()

  /** The latest request decides, also when it shortens the stay, because it does so on the server. */
  noteRequest(model: string, keepAlive: KeepAlive | null | undefined, completedAt: number): void {
    this.#expiresAt.set(model, completedAt + parseKeepAliveMs(keepAlive))
  }

  residentUntil(model: string): number | null {
    return this.#expiresAt.get(model) ?? null
  }

  residentModels(now: number): string[] {
    return Array.from(this.#expiresAt)
      .filter(([, expiresAt]) => expiresAt > now)
      .map(([model]) => model)
  }

  forget(model: string): void {
    this.#expiresAt.delete(model)
  }

  reset(): void {
    this.#expiresAt.clear()
  }
}

export function parseKeepAliveMs(value: KeepAlive | null | undefined): number {
  if (typeof value === 'number') return secondsToMs(value)
  const text = value?.trim() ?? ''
  if (/^-?\d+(?:\.\d+)?$/.test(text)) return secondsToMs(Number(text))
  if (text.startsWith('-')) return Number.POSITIVE_INFINITY
  if (!/^(?:\d+(?:\.\d+)?(?:ms|[smh]))+$/.test(text)) return OLLAMA_DEFAULT_KEEP_ALIVE_MS
  return Array.from(text.matchAll(/([\d.]+)(ms|[smh])/g)).reduce(
    (sum, [, amount, unit]) => sum + Number(amount) * UNIT_MS[unit as keyof typeof UNIT_MS],
    0,
  )
}

function secondsToMs(seconds: number): number {
  if (!Number.isFinite(seconds)) return OLLAMA_DEFAULT_KEEP_ALIVE_MS
  return seconds < 0 ? Number.POSITIVE_INFINITY : seconds * 1000
}
