import { Agent, fetch, type RequestInit, type Response } from 'undici'

export type HttpClient = (url: string, init?: RequestInit) => Promise<Response>

/**
 * The client's own limits end every request that is silent for 300 s, which is nothing to a model
 * that works on an hour of speech. Callers set their deadlines with an abort signal instead.
 * Connections aren't kept: a local server may have been restarted in between.
 */
const patientAgent = new Agent({ headersTimeout: 0, bodyTimeout: 0, pipelining: 0 })

export const patientFetch: HttpClient = (url, init) => fetch(url, { ...init, dispatcher: patientAgent })
