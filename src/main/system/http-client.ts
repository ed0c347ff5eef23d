import { createRequire } from 'node:module'
import type undici from 'undici'
import type { Agent, FormData, RequestInit, Response } from 'undici'

export type HttpClient = (url: string, init?: RequestInit) => Promise<Response>

type Client = Pick<typeof undici, 'Agent' | 'fetch' | 'FormData'>

let loaded: Client | undefined
/** Only when something is asked, and only these parts: all of it would hold up the main window for twice as long. */
function client(): Client {
  const load = createRequire(import.meta.url)
  loaded ??= {
    Agent: load('undici/lib/dispatcher/agent.js'),
    ...load('undici/lib/web/fetch/index.js'),
    ...load('undici/lib/web/fetch/formdata.js'),
  } as Client
  return loaded
}

/** Connects as the options say, for which it keeps an agent. */
export function fetchThrough(options: Agent.Options): HttpClient {
  let agent: Agent | undefined
  return (url, init) => {
    const { Agent, fetch } = client()
    agent ??= new Agent(options)
    return fetch(url, { ...init, dispatcher: agent })
  }
}

/**
 * The client's own limits end every request that is silent for 300 s, which is nothing to a model
 * that works on an hour of speech. Callers set their deadlines with an abort signal instead.
 * Connections aren't kept: a local server may have been restarted in between.
 */
export const PATIENT: Agent.Options = { headersTimeout: 0, bodyTimeout: 0, pipelining: 0 }
export const patientFetch = fetchThrough(PATIENT)

/** For a server that answers within moments or not at all, over a line that may have died without a word. */
const PROMPT_MS = 60_000
export const promptFetch = fetchThrough({ headersTimeout: PROMPT_MS, bodyTimeout: PROMPT_MS })

/** The client sends no others than its own. */
export function makeForm(): FormData {
  return new (client().FormData)()
}
