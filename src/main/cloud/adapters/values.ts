/** Readings of remote values, which any program of any version may have written. */

const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i
const DATE_TIME = /^\d{4}-\d{2}-\d{2}[T ]\d{2}:\d{2}/

export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value)
}

export function iso(milliseconds: number): string {
  return new Date(milliseconds).toISOString()
}

export function ms<Fallback>(value: unknown, fallback: Fallback): number | Fallback {
  const time = typeof value === 'string' && DATE_TIME.test(value) ? Date.parse(value) : Number.NaN
  return Number.isNaN(time) ? fallback : time
}

export function str(value: unknown): string | null {
  return typeof value === 'string' ? value : null
}

export function num(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}

export function int(value: unknown): number | null {
  const number = num(value)
  return number === null ? null : Math.round(number)
}

export function oneOf<Value extends string>(value: unknown, allowed: readonly Value[]): Value | null {
  return allowed.find((known) => known === value) ?? null
}
