import type { ConfigChangedEvent } from '../../shared/settings/config.ts'

export type ConfigEffect = (value: unknown, previousValue: unknown) => void

interface ConfigEffectsPorts {
  subscribe(listener: (change: ConfigChangedEvent) => void): () => void
  onError?(key: string, error: unknown): void
}

/** Runs what must happen when a setting changes, whoever wrote it. */
export class ConfigEffects {
  readonly #ports: ConfigEffectsPorts
  readonly #effects = new Map<string, ConfigEffect[]>()
  #unsubscribe: (() => void) | undefined

  constructor(ports: ConfigEffectsPorts) {
    this.#ports = ports
  }

  register(key: string, effect: ConfigEffect): () => void {
    this.#effects.set(key, [...(this.#effects.get(key) ?? []), effect])
    return () => {
      const remaining = this.#effects.get(key)?.filter((other) => other !== effect)
      if (remaining?.length) this.#effects.set(key, remaining)
      else this.#effects.delete(key)
    }
  }

  start(): void {
    this.#unsubscribe ??= this.#ports.subscribe((change) => this.dispatch(change))
  }

  dispose(): void {
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
    this.#effects.clear()
  }

  dispatch({ key, value, previousValue }: ConfigChangedEvent): void {
    const effects = this.#effects.get(key)
    if (!effects || !isEffectiveChange(value, previousValue)) return
    for (const effect of effects) {
      try {
        effect(value, previousValue)
      } catch (thrown) {
        this.#ports.onError?.(key, thrown)
      }
    }
  }
}

/** An effect may write its own key again; that write must not run it again. */
function isEffectiveChange(value: unknown, previousValue: unknown): boolean {
  const isPrimitive = (any: unknown) => any === null || typeof any !== 'object'
  return !(isPrimitive(value) && isPrimitive(previousValue) && Object.is(value, previousValue))
}
