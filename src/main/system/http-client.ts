import { createRequire } from 'node:module'
import type { Agent, FormData, RequestInit, Response } from 'undici'

export type HttpClient = (url: string, init?: RequestInit) => Promise<Response>

let loaded: typeof import('undici') | undefined
/** Only when something is asked: loading it would hold up the main window. */
function client(): typeof import('undici') {
  loaded ??= createRequire(import.meta.url)('undici') as typeof import('undici')
  return loaded
}

/**
 * The client's own limits end every request that is silent for 300 s, which is nothing to a model
 * that works on an hour of speech. Callers set their deadlines with an abort signal instead.
 * Connections aren't kept: a local server may have been restarted in between.
 */
let patientAgent: Agent | undefined

export const patientFetch: HttpClient = (url, init) => {
  const { Agent, fetch } = client()
  patientAgent ??= new Agent({ headersTimeout: 0, bodyTimeout: 0, pipelining: 0 })
  return fetch(url, { ...init, dispatcher: patientAgent })
}

/** For a server that answers within moments or not at all, over a line that may have died without a word. */
let promptAgent: Agent | undefined
const PROMPT_MS = 60_000

export const promptFetch: HttpClient = (url, init) => {
  const { Agent, fetch } = client()
  promptAgent ??= new Agent({ headersTimeout: PROMPT_MS, bodyTimeout: PROMPT_MS })
  return fetch(url, { ...init, dispatcher: promptAgent })
}

/** The client sends no others than its own. */
export function makeForm(): FormData {
  return new (client().FormData)()
}
