import { createRequire } from 'node:module'

export type ForeignFunctions = typeof import('koffi')

/** Loaded at the first call into the system and not before: a start-up without one doesn't pay for it. */
export function loadForeignFunctions(): ForeignFunctions {
  return createRequire(import.meta.url)('koffi') as ForeignFunctions
}
