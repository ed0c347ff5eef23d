import { totalmem } from 'node:os'

const GIGABYTE = 1e9

/**
 * Tokens for a request and its answer together. The server loads the model anew for another size, which takes
 * seconds, so all requests ask for the same: enough for the longest, 8,000 characters of Korean from a meeting.
 */
export const CONTEXT_TOKENS = contextTokensFor(totalmem())

function contextTokensFor(memory: number): number {
  return memory < 12 * GIGABYTE ? 8192 : 12_288
}

/** With two at a time, nobody's words wait for the summary of a meeting. Each needs a context of its own. */
export function parallelRequestsFor(memory: number): number {
  return memory < 12 * GIGABYTE ? 1 : 2
}
