import { type ConfigDocument, defaultDocument } from './config-store.ts'

/**
 * The settings with their defaults in place of values of another type: those break the very page on which
 * the user could correct them. Numbers that earlier versions stored as text count. `onReplaced` hears of each default.
 */
export function withUsableValues(document: ConfigDocument, onReplaced: (key: string) => void): ConfigDocument {
  const usable = { ...document }
  for (const [key, fallback] of Object.entries(defaultDocument())) {
    const value = usable[key]
    // "Not chosen" tells no type.
    if (fallback === null || kindOf(value) === kindOf(fallback)) continue
    const number = typeof fallback === 'number' && typeof value === 'string' ? Number.parseFloat(value) : Number.NaN
    usable[key] = Number.isNaN(number) ? fallback : number
    if (Number.isNaN(number)) onReplaced(key)
  }
  return usable
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return 'list'
  return value === null ? 'nothing' : typeof value
}
