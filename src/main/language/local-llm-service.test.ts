import { availableParallelism } from 'node:os'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import { ErrorCode } from '../../shared/errors.ts'
import type { ModelPullProgress } from '../../shared/language/types.ts'
import { initInMemoryConfig } from '../settings/config-service.ts'
import { inferenceCpuThreads, LocalLLMService } from './local-llm-service.ts'
import { CONTEXT_TOKENS } from './server-room.ts'

let server: ModelServer
let local: LocalLLMService

beforeEach(async () => {
  server = await startModelServer()
  initInMemoryConfig({ ollamaServerUrl: server.url.replace('127.0.0.1', 'localhost'), llmModelId: '' })
  local = new LocalLLMService()
  await local.checkConnection()
  server.requests.length = 0
})
afterEach(async () => {
  local.dispose()
  await server.close()
})

async function collect<Value>(stream: AsyncGenerator<string, Value, void>) {
  const pieces: string[] = []
  for (;;) {
    const next = await stream.next()
    if (next.done) return { pieces, value: next.value }
    pieces.push(next.value)
  }
}

const requestOf = (path: string) => server.requests.find((request) => request.path === path)
const failure = (code: number, message?: string) => expect.objectContaining({ code, ...(message && { message }) })

test('sends what a request asks for, within the limits', async () => {
  const result = await local.generate('문장', { systemPrompt: 'rules', maxTokens: 10_000 })
  expect(result).toEqual({
    text: '문장',
    model: 'gemma4:e4b',
    promptTokens: 12,
    completionTokens: 34,
    totalDuration: 8,
  })
  expect(JSON.stringify(requestOf('/api/generate')?.body)).toBe(
    JSON.stringify({
      model: 'gemma4:e4b',
      prompt: '문장',
      system: 'rules',
      truncate: false,
      shift: false,
      stream: true,
      keep_alive: '10m',
      think: false,
      options: {
        num_thread: inferenceCpuThreads(availableParallelism()),
        temperature: 0.3,
        num_predict: 4096,
        num_ctx: CONTEXT_TOKENS,
      },
    }),
  )
})

test.each([{ maxTokens: 0 }, { maxTokens: 1.5 }, { timeoutMs: 0 }])(
  'refuses %o before sending anything',
  async (options) => {
    await expect(local.generate('x', options)).rejects.toEqual(failure(ErrorCode.LLMProcessingFailed))
    expect(server.requests).toEqual([])
    expect(local.state).toBe('available')
  },
)

test.each([1, 2, 7])('a stream cut every %i bytes gives the same text', async (chunkBytes) => {
  const text = '한글과 emoji 😀, {"braces"} 그리고 {{text}} $& <|turn>'
  for (const path of ['/api/generate', '/api/chat']) server.plan(path, { reply: text, chunkBytes })
  const generated = await collect(local.streamGenerate('p', { raw: true, systemPrompt: 's', stop: [] }))
  expect(generated.pieces.join('')).toBe(text)
  expect(generated.value.text).toBe(text)
  expect(requestOf('/api/generate')?.body).toMatchObject({ raw: true })
  expect(JSON.stringify(requestOf('/api/generate')?.body)).not.toMatch(/"system"|"stop"/)
  expect((await collect(local.chatStream([{ role: 'user', content: 'x' }]))).value).toBe(text)
})

test.each([
  [{ errorAfter: 1 }, 'Ollama reported: the model failed'],
  [{ omitLastFrame: true }, 'Ollama stream ended before completion'],
  [{ status: 500, reply: 'no JSON' }, 'Ollama responded with 500: no JSON'],
  [{ status: 502, reply: '<h1>Bad gateway</h1>' }, 'Ollama responded with 502'],
  [{ status: 500, reply: '{"error":"out of memory"}' }, 'Ollama responded with 500: out of memory'],
])('a stream with the fault %o fails', async (plan, message) => {
  server.plan('/api/generate', { reply: 'one two', ...plan })
  await expect(collect(local.streamGenerate('p'))).rejects.toEqual(failure(ErrorCode.LLMProcessingFailed, message))
  expect(local.state).toBe('available')
})

test('a model that the server lacks is named', async () => {
  for (const path of ['/api/generate', '/api/chat'])
    server.planAlways(path, { status: 404, reply: `{"error":"model 'gemma4:e4b' not found"}` })
  const missing = {
    code: ErrorCode.LLMModelNotFound,
    reason: { key: 'error.namedModelMissing', values: { model: 'gemma4:e4b' } },
  }
  await expect(local.generate('x')).rejects.toMatchObject(missing)
  await expect(collect(local.streamGenerate('x'))).rejects.toMatchObject(missing)
})

test('a lost connection says why, and the next request knows of it', async () => {
  await server.close()
  const lost = local.generate('x')
  await expect(lost).rejects.toThrow(/ECONNREFUSED/)
  await expect(lost).rejects.toEqual(failure(ErrorCode.LLMServerUnreachable))
  await expect.poll(() => local.isAvailable()).toBe(false)
  server = await startModelServer()
})

describe('stopping', () => {
  const serverSawTheEnd = () => expect.poll(() => requestOf('/api/generate')?.outcome).toBe('left')

  test('a consumer that stops reading ends the request at the server', async () => {
    server.plan('/api/generate', { reply: 'one two three', tokenDelayMs: 50 })
    for await (const piece of local.streamGenerate('p')) {
      expect(piece).toBe('one')
      expect(local.getStatus().connectionState).toBe('connecting')
      break
    }
    await serverSawTheEnd()
    expect(local.state).toBe('available')
    expect(local.residency.residentUntil('gemma4:e4b')).toBeGreaterThan(Date.now() + 590_000)
  })

  test('the first cause is the one reported', async () => {
    server.planAlways('/api/generate', { hang: true })
    const late = local.generate('p', { timeoutMs: 30 })
    await expect(late).rejects.toEqual(failure(ErrorCode.LLMProcessingTimeout))
    const controller = new AbortController()
    const cancelled = collect(local.streamGenerate('p', { signal: controller.signal, timeoutMs: 10_000 }))
    setTimeout(() => controller.abort(), 20)
    await expect(cancelled).rejects.toEqual(failure(ErrorCode.LLMProcessingCancelled, 'LLM generation cancelled'))
    await serverSawTheEnd()
  })

  test('a cancelled stream hands out nothing more, also of what had arrived', async () => {
    server.plan('/api/generate', { reply: 'one two three' })
    const stream = local.streamGenerate('p')
    await stream.next()
    local.cancelGeneration()
    await expect(stream.next()).rejects.toEqual(failure(ErrorCode.LLMProcessingCancelled))
  })
})

test('examples are told as a chat, and thoughts are no part of the answer', async () => {
  server.plan('/api/chat', { reply: '<THINK>hm\n</THINK>\n\n결과 ' })
  const examples = [['as said', 'as written']] as const
  expect((await local.generate('x', { systemPrompt: 's', examples })).text).toBe('결과')
  const roles = requestOf('/api/chat')?.body.messages.map(({ role }: { role: string }) => role)
  expect(roles).toEqual(['system', 'user', 'assistant', 'user'])
})

test('a text that the model has no room for is refused, not cut', async () => {
  server.plan('/api/generate', { status: 400, reply: '{"error":"the input length exceeds the context length"}' })
  await expect(local.generate('x')).rejects.toEqual(failure(ErrorCode.LLMPromptTooLong))
})

test('what a model thinks aloud is no part of its answer, nor takes its room', async () => {
  server.plan('/api/chat', { reply: '<think>hm</think>\n\nTwo < three.', chunkBytes: 7 })
  const messages = [{ role: 'user', content: 'x' }]
  expect((await collect(local.chatStream(messages, { model: 'open' }))).pieces.join('')).toBe('Two < three.')

  server.planAlways('/api/generate', { reply: `<think>${'hm '.repeat(60)}</think> Yes.` })
  for (let turn = 0; turn < 2; turn++) {
    expect((await local.generate('?', { model: 'other', maxTokens: 50 })).text).toBe('Yes.')
  }
  expect(server.requests.slice(1).map(({ body }) => body.options.num_predict)).toEqual([50, 2098, 2098])
  server.planAlways('/api/generate', { reply: 'Let me see.</think> First.' })
  expect((await local.generate('?')).text).toBe('First.')
})

test('nothing times out while words still come, but silence does', async () => {
  server.planAlways('/api/generate', { reply: 'one two three four five six', tokenDelayMs: 60 })
  expect((await local.generate('?', { timeoutMs: 200 })).text).toBe('one two three four five six')
  await expect(local.generate('?', { timeoutMs: 30 })).rejects.toEqual(failure(ErrorCode.LLMProcessingTimeout))
})

test('background work lets whoever waits go first', async () => {
  const answers: string[] = []
  const note = (name: string) => () => void answers.push(name)
  server.plan('/api/generate', { firstTokenDelayMs: 50 }, { firstTokenDelayMs: 50 })
  const waitedFor = local.generate('typing').then(note('typing'))
  const background = local.generate('meeting', { isBackground: true }).then(note('meeting'))
  await waitedFor
  await local.generate('typing again').then(note('typing again'))
  await background
  expect(answers).toEqual(['typing', 'typing again', 'meeting'])
})

test('two requests for one model share one download', async () => {
  const progress: ModelPullProgress[] = []
  local.on('pull-progress', (line) => progress.push(line))
  await Promise.all([local.pullModel('new:1b'), local.pullModel('new:1b')])
  expect(server.requests).toHaveLength(1)
  expect(progress.map(({ percent }) => percent)).toEqual([0, 0, 28, 100, 0])
  expect((await local.getModels()).at(-1)).toMatchObject({
    id: 'new:1b',
    parameterSize: '8.0B',
    quantization: 'Q4_K_M',
  })

  server.plan('/api/pull', { omitLastFrame: true })
  await local.pullModel('without a last word')
  server.plan('/api/pull', { errorAfter: 1 })
  await expect(local.pullModel('bad')).rejects.toEqual(failure(ErrorCode.LLMServerUnreachable, 'the model failed'))
})

test('notices that the server is gone, and stops with it', async () => {
  const changes: boolean[] = []
  local.on('availability-changed', ({ available }) => changes.push(available))
  await server.close()
  await local.checkConnection()
  expect(changes).toEqual([false])
  expect(local.getStatus()).toMatchObject({ connectionState: 'disconnected', serverVersion: null })
  await expect(local.generate('x')).rejects.toEqual(failure(ErrorCode.LLMServerUnreachable))
  server = await startModelServer()
})

test.each([
  [' localhost:11434 ', 'http://127.0.0.1:11434'],
  ['192.168.0.7:11434', 'http://192.168.0.7:11434'],
  ['nas.local:11434', 'http://nas.local:11434'],
  ['models.example.com', 'https://models.example.com'],
  [' ', 'http://127.0.0.1:11434'],
])('the address %j is found at %s', (written, address) => {
  initInMemoryConfig({ ollamaServerUrl: written })
  expect(local.getStatus().serverUrl).toBe(address)
})

test('a server that is too busy to answer in time is still there', async () => {
  for (const path of ['/api/version', '/api/tags']) server.planAlways(path, { hang: true })
  await local.checkConnection()
  expect(local.getStatus()).toMatchObject({ connectionState: 'connected' })
})

test('unloads the models that it had loaded, and no others', async () => {
  await local.generate('x', { model: 'a' })
  await local.generate('x', { model: 'b', keepAlive: 0 })
  server.requests.length = 0
  await local.unloadResidentModels()
  expect(server.requests.map(({ body }) => body)).toEqual([{ model: 'a', keep_alive: 0 }])
  expect(local.residency.residentModels(Date.now())).toEqual([])
})
