import { CONFIG_DEFAULTS } from '../../shared/settings/config.ts'

/** The settings document: top-level keys with JSON values. */
export type ConfigDocument = Record<string, unknown>

export interface ConfigStore {
  /** The stored value, else the key's default, else nothing. */
  get(key: string): unknown
  set(key: string, value: unknown): void
  delete(key: string): void
  getAll(): ConfigDocument
  replaceAll(document: ConfigDocument): void
}

export function defaultDocument(): ConfigDocument {
  return structuredClone(CONFIG_DEFAULTS) as unknown as ConfigDocument
}

/**
 * Keeps a document in memory and hands each new state to `save` before it takes effect, so that a
 * refused write changes nothing. Values are copied on their way in and out: nobody can change a
 * setting by changing an object that was read.
 */
export function createConfigStore(
  initial: ConfigDocument,
  save: (document: ConfigDocument) => void = () => {},
): ConfigStore {
  let entries = new Map(Object.entries(initial))

  function replace(next: Map<string, unknown>) {
    save(Object.fromEntries(next))
    entries = next
  }

  return {
    get: (key) => structuredClone(entries.has(key) ? entries.get(key) : defaultOf(key)),
    set(key, value) {
      const next = new Map(entries)
      const text = JSON.stringify(value)
      if (text === undefined) next.delete(key)
      else next.set(key, JSON.parse(text))
      replace(next)
    },
    delete(key) {
      const next = new Map(entries)
      next.delete(key)
      replace(next)
    },
    getAll: () => structuredClone(Object.fromEntries(entries)),
    replaceAll: (document) => replace(new Map(Object.entries(structuredClone(document)))),
  }
}

export function defaultOf(key: string): unknown {
  return Object.hasOwn(CONFIG_DEFAULTS, key) ? (CONFIG_DEFAULTS as unknown as ConfigDocument)[key] : undefined
}
