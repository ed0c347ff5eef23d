import { causeOf } from '../../shared/errors.ts'
import { parseJsonOrNull } from '../../shared/parse-json.ts'
import { type HttpClient, patientFetch } from '../system/http-client.ts'
import { cloudBackend } from './backend-config.ts'

export interface FunctionOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

type Failure = { error: { message: string } }
export type FunctionAnswer = { data: unknown; error: null } | ({ data: null } & Failure)
export type FunctionStream = { stream: ReadableStream<Uint8Array>; error: null } | ({ stream: null } & Failure)

/** The refusal's own words reach the caller as they are, because it knows what they mean. */
export async function invokeFunction(
  token: string,
  name: string,
  body: unknown,
  { signal, timeoutMs }: FunctionOptions = {},
): Promise<FunctionAnswer> {
  const limits = [signal, timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs)]
  try {
    const response = await post(token, name, body, AbortSignal.any(limits.filter((limit) => limit !== undefined)))
    const text = await response.text()
    const isJson = response.headers.get('content-type')?.includes('json')
    if (response.ok) return { data: isJson ? JSON.parse(text) : text, error: null }
    const refusal = isJson ? parseJsonOrNull(text) : null
    const message = refusal === null ? `${response.status}: ${text}` : JSON.stringify(refusal)
    return { data: null, error: { message } }
  } catch (thrown) {
    return { data: null, error: { message: causeOf(thrown) } }
  }
}

/** A message that begins with a status is a refusal; any other means that nobody answered. */
export async function invokeFunctionStream(
  token: string,
  name: string,
  body: unknown,
  signal?: AbortSignal,
): Promise<FunctionStream> {
  const failed = (message: string) => ({ stream: null, error: { message } })
  try {
    const response = await post(token, name, body, signal)
    if (!response.ok) return failed(`${response.status}: ${await response.text()}`)
    return response.body
      ? { stream: response.body as ReadableStream<Uint8Array>, error: null }
      : failed('No response body')
  } catch (thrown) {
    return failed(signal?.aborted ? 'Request aborted' : causeOf(thrown))
  }
}

function post(token: string, name: string, body: unknown, signal?: AbortSignal): ReturnType<HttpClient> {
  return patientFetch(`${cloudBackend.url}/functions/v1/${name}`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${token}`,
      apikey: cloudBackend.publishableKey,
      'Content-Type': 'application/json',
    },
    body: JSON.stringify(body),
    signal,
  })
}
