import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { CloudSyncCredentials } from '../data/cloud-access.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { createRoutedLlmGateway } from './llm-gateway.ts'
import { LocalLLMService } from './local-llm-service.ts'
import { PremiumLLMService } from './premium-llm-service.ts'

const PROXY = '/functions/v1/llm-proxy'
const LOCAL = '/api/chat'

let server: ModelServer
let local: LocalLLMService
let isSignedIn: boolean
let backend: string
let fallbacks: string[]
const hooks = { onFallback: (reason: string) => fallbacks.push(reason) }

beforeAll(async () => {
  server = await startModelServer()
  initInMemoryConfig({ ollamaServerUrl: server.url })
  local = new LocalLLMService()
  await local.checkConnection()
})
afterAll(async () => {
  local.dispose()
  await server.close()
})
beforeEach(() => {
  server.requests.length = 0
  isSignedIn = true
  backend = 'online'
  fallbacks = []
})

/** The account's way to the backend's functions, as the cloud account describes its failures. */
const credentials: CloudSyncCredentials = {
  hasCredentials: () => isSignedIn,
  accessToken: async () => 'token',
  async invoke(_name, body, options) {
    const response = await callProxy(body, options?.signal)
    return response.ok
      ? { data: await response.json(), error: null }
      : { data: null, error: { message: await response.text() } }
  },
  async invokeStream(_name, body, signal) {
    try {
      const response = await callProxy(body, signal)
      if (response.ok && response.body) return { stream: response.body, error: null }
      return { stream: null, error: { message: `${response.status}: ${await response.text()}` } }
    } catch (thrown) {
      return { stream: null, error: { message: String(thrown) } }
    }
  },
}
const callProxy = (body: unknown, signal?: AbortSignal) =>
  fetch(server.url + PROXY, {
    method: 'POST',
    headers: { Authorization: 'Bearer token' },
    body: JSON.stringify(body),
    signal,
  })

const premium = new PremiumLLMService(credentials)
const gateway = createRoutedLlmGateway({
  getBackend: () => backend,
  loadPremium: async () => premium,
  getLocal: () => local,
})
const asked = () => server.requests.map(({ path }) => path)
const failure = (code: number, message?: string) => expect.objectContaining({ code, ...(message && { message }) })

test('asks the cloud when the user wants it and is signed in', async () => {
  expect(await gateway.processText(' 안녕 ', 'translate', 'Japanese', undefined, hooks)).toBe('안녕')
  expect(asked()).toEqual([PROXY])
  expect(server.requests[0]?.body).toEqual({
    messages: [{ role: 'user', content: ' 안녕 ' }],
    system: expect.stringMatching(/^다음 텍스트를 Japanese로 /),
    max_tokens: 108,
    stream: false,
  })
  expect(await gateway.generate('x', { systemPrompt: 'Answer me.', isReply: true })).toEqual({ text: 'x' })
  expect(server.requests[1]?.body.system).toBe('Answer me.')
  expect(fallbacks).toEqual([])
})

test('serves a call locally when the cloud cannot, and says why', async () => {
  isSignedIn = false
  expect(await gateway.processText('x', 'refine', undefined, undefined, hooks)).toBe('x')
  isSignedIn = true
  server.plan(PROXY, { status: 500, reply: 'broken' })
  expect(await gateway.processText('x', 'refine', undefined, undefined, hooks)).toBe('x')
  expect(asked()).toEqual([LOCAL, PROXY, LOCAL])
  expect(fallbacks).toEqual([
    'Premium unavailable — falling back to local Ollama',
    'Premium call failed: llm-proxy: broken',
  ])
  backend = 'local'
  await gateway.generate('x', {}, hooks)
  expect(fallbacks).toHaveLength(2)
})

const sentences = (count: number) => Array.from({ length: count }, (_, index) => `This is sentence ${index}.`)

test('what is too much for one answer is asked for in halves, and comes back whole', async () => {
  backend = 'local'
  server.planAlways('/api/generate', { reply: ({ text }) => text.replaceAll('This is', 'Das hier ist') })
  const text = `${sentences(600).join(' ')}\n\n${sentences(40).join('\n')}`
  const task = { systemPrompt: 'Translate it.', maxTokens: 1000, halves: true } as const
  expect((await gateway.generate(text, task)).text).toBe(text.replaceAll('This is', 'Das hier ist'))
  expect(server.requests.every(({ body }) => body.prompt.length <= 8000)).toBe(true)
  await expect(gateway.generate(text, { ...task, halves: undefined })).rejects.toEqual(
    failure(ErrorCode.LLMResponseParseFailed, 'The model has no room for the whole answer'),
  )
})

test('never runs a stopped or late call again locally', async () => {
  server.plan(PROXY, { hang: true }, { hang: true })
  await expect(gateway.processText('x', 'refine', undefined, undefined, { ...hooks, timeoutMs: 500 })).rejects.toEqual(
    failure(ErrorCode.LLMProcessingTimeout),
  )
  const stopped = gateway.generate('x', {}, hooks)
  await expect.poll(asked).toHaveLength(2)
  gateway.cancel()
  await expect(stopped).rejects.toEqual(failure(ErrorCode.LLMProcessingCancelled))
  await expect(
    gateway.processText('x', 'refine', undefined, undefined, { signal: AbortSignal.abort() }),
  ).rejects.toEqual(failure(ErrorCode.LLMProcessingCancelled))
  expect(asked()).toEqual([PROXY, PROXY])
  expect(fallbacks).toEqual([])
  await expect.poll(() => server.requests.map(({ outcome }) => outcome)).toEqual(['left', 'left'])
})

async function readChat() {
  const { generator } = await gateway.openChatStream([{ role: 'user', content: 'x' }], {}, hooks)
  const pieces: string[] = []
  try {
    for await (const piece of generator) pieces.push(piece)
  } catch (thrown) {
    return { text: pieces.join(''), thrown }
  }
  return { text: pieces.join('') }
}

test.each([
  [{ chunkBytes: 1 }, '한글 😀 끝', undefined],
  [{ errorAfter: 1 }, '한글', 'Premium LLM stream failed: overloaded_error: the model failed'],
  [{ omitLastFrame: true }, '한글 😀 끝', 'Premium LLM stream failed: Anthropic stream ended before message_stop'],
  [{ status: 429 }, '', undefined],
])('streams a chat from the cloud: %o', async (plan, text, message) => {
  server.plan(PROXY, { reply: '한글 😀 끝', ...plan })
  const chat = await readChat()
  expect(chat.text).toBe(text)
  if ('status' in plan || message) expect(chat.thrown).toEqual(failure(ErrorCode.LLMProcessingFailed, message))
  else expect(chat.thrown).toBeUndefined()
  expect(asked()).toEqual([PROXY])
})

test('a chat whose connection breaks is asked once more, in one piece', async () => {
  const { invokeStream } = credentials
  credentials.invokeStream = async () => ({ stream: null, error: { message: 'fetch failed' } })
  expect(await readChat()).toEqual({ text: 'x' })
  expect(server.requests[0]?.body.stream).toBe(false)
  credentials.invokeStream = invokeStream
})

test('refuses a text that the proxy would cut', async () => {
  const tooLong = premium.generate('x', { systemPrompt: `  ${'가'.repeat(8001)}` })
  await expect(tooLong).rejects.toMatchObject({
    code: ErrorCode.LLMPromptTooLong,
    details: { field: 'system', max: 8000 },
  })
  expect(asked()).toEqual([])
})

test('a chat needs a local server where the cloud is not signed in', async () => {
  isSignedIn = false
  const down = createRoutedLlmGateway({
    getBackend: () => 'online',
    loadPremium: async () => premium,
    getLocal: () => new LocalLLMService(),
  })
  await expect(down.openChatStream([], {}, hooks)).rejects.toEqual(failure(ErrorCode.LLMServerUnreachable))
  expect(fallbacks).toHaveLength(1)
})
