import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { request as ask } from '../../../desktop-stand-in/steering.ts'
import { type ModelServer, startModelServer } from '../../../outside/model-server/server.ts'
import { ErrorCode } from '../../shared/errors.ts'
import { configGet, configSet, initInMemoryConfig } from '../settings/config-service.ts'
import { getLlmGateway } from './llm-gateway.ts'
import { getLocalLLMService } from './local-llm-service.ts'
import { getOnlineLLMService } from './online-llm-service.ts'
import { registerLLMHandlers } from './requests.ts'

let server: ModelServer
beforeAll(async () => {
  server = await startModelServer()
  initInMemoryConfig({ onlineApiUrl: `${server.url}/`, ollamaServerUrl: server.url })
  registerLLMHandlers()
})
afterAll(() => server.close())

const account = { email: 'me@example.com', password: 'secret' }

test('the model server counts as off only once it was asked', async () => {
  const status = ask('llm:getStatus')
  getLocalLLMService().startPolling()
  expect(await status).toMatchObject({ data: { connectionState: 'connected' } })
  getLocalLLMService().stopPolling()
})

test('signs in only when the server hands out a token', async () => {
  server.plan('/api/auth/login', { status: 403, reply: '{}' })
  const reason = { key: 'onboarding.auth.failed' }
  const refused = { success: false, error: { code: ErrorCode.LLMProcessingFailed, message: '로그인 실패', reason } }
  expect(await ask('onlineAuth:login', account)).toEqual(refused)
  server.plan('/api/auth/login', { status: 503, reply: '{}' })
  expect(await ask('onlineAuth:login', account)).toMatchObject({ error: { reason: { key: 'error.serverFailed' } } })
  server.plan('/api/auth/register', { status: 400, reply: '{}' })
  const reasonOfRefusal = { reason: { key: 'onboarding.auth.refused' } }
  expect(await ask('onlineAuth:register', account)).toMatchObject({ error: reasonOfRefusal })
  server.plan('/api/auth/login', { status: 201, reply: '{"email":"me@example.com"}' })
  expect(await ask('onlineAuth:login', account)).toEqual(refused)
  expect(configGet('llmBackend')).toBe('local')

  expect(await ask('onlineAuth:login', account)).toMatchObject({ success: true, data: { email: account.email } })
  expect(await ask('onlineAuth:getUser')).toEqual({
    success: true,
    data: { email: account.email, isAuthenticated: true, mode: 'online' },
  })
})

test('another installed model does the work of the default one that is missing, and the setting stays', async () => {
  const other = await startModelServer(0, ['llama3.2:3b'])
  configSet('ollamaServerUrl', other.url)
  await ask('llm:checkConnection')
  expect(await ask('llm:getStatus')).toMatchObject({ data: { activeModel: 'llama3.2:3b' } })
  expect(configGet('llmModelId')).toBe('gemma4:e4b')
  configSet('ollamaServerUrl', server.url)
  await other.close()
})

test('a password follows no redirect to another server', async () => {
  const other = await startModelServer()
  server.plan('/api/auth/login', { status: 308, headers: { location: `${other.url}/api/auth/login` } })
  expect(await ask('onlineAuth:login', account)).toMatchObject({
    success: false,
    error: { code: ErrorCode.LLMServerUnreachable },
  })
  expect(other.requests).toEqual([])
  await other.close()
})

test('a server that never answers is given up', async () => {
  // The time is up only once the server has the question: the next test's must not meet this one's plan.
  const arrival = (path: string) => expect.poll(() => server.requests.at(-1)).toMatchObject({ path, outcome: 'open' })
  const limit = new AbortController()
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal)
  server.plan('/api/auth/login', { hang: true })
  const login = ask('onlineAuth:login', account)
  await arrival('/api/auth/login')
  limit.abort()
  expect(await login).toMatchObject({ error: { code: ErrorCode.LLMServerUnreachable } })
  vi.restoreAllMocks()

  server.plan('/api/llm/generate', { hang: true })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const late = getOnlineLLMService().generate('a', { timeoutMs: 30 })
  await arrival('/api/llm/generate')
  vi.advanceTimersByTime(30)
  vi.useRealTimers()
  await expect(late).rejects.toMatchObject({ code: ErrorCode.LLMProcessingTimeout })
})

test('the self-hosted server never sees personal data, and the answer has it again', async () => {
  server.requests.length = 0
  server.plan('/api/llm/generate', { reply: ({ text }) => ` 답: ${text}\n` })
  const request = { text: '010-1234-5678로 {{text}} $&', action: 'custom', customPrompt: '{{userPrompt}}' }
  expect(await ask('llm:process', request)).toMatchObject({
    success: true,
    data: { processedText: `답: ${request.text}`, originalText: request.text, action: 'custom', tokenCount: 0 },
  })
  expect(server.requests[0]?.body.prompt).toBe('[REDACTED_PHONE_NUMBER_1]로 {{text}} $&')
})

test('a model that repeats the command with the text has not carried it out', async () => {
  const request = { text: 'we need chairs', action: 'custom', customPrompt: 'Please refine the following: {{text}}' }
  expect(await ask('llm:process', request)).toMatchObject({ error: { message: expect.stringMatching(/did not do/) } })
  server.plan('/api/llm/generate', { reply: 'We need chairs.' })
  expect(await ask('llm:process', request)).toMatchObject({ data: { processedText: 'We need chairs.' } })
})

test('that server answers dictations as well, several at a time', async () => {
  server.requests.length = 0
  const answers = ['a b', 'c d'].map((text) => getLlmGateway().processText(text, 'refine'))
  expect(await Promise.all(answers)).toEqual(['a b', 'c d'])
  expect(server.requests.map(({ path }) => path)).toEqual(['/api/llm/generate', '/api/llm/generate'])
})

test('an expired sign-in is forgotten, a newer one is not', async () => {
  server.plan('/api/llm/generate', { status: 401, firstTokenDelayMs: 30 }, { status: 401 })
  const late = getOnlineLLMService().generate('a')
  configSet('authToken', 'newer')
  await expect(late).rejects.toMatchObject({ code: ErrorCode.LLMServerUnreachable })
  expect(configGet('authToken')).toBe('newer')
  await expect(getOnlineLLMService().generate('a')).rejects.toThrow('다시 로그인해주세요')
  expect(configGet('authToken')).toBeNull()
})

test('no failure names the token', async () => {
  configSet('authToken', 'very\nsecret')
  const { error } = (await ask('llm:process', { text: 'a', action: 'refine' })) as { error: { message: string } }
  expect(error.message).toMatch(/^LLM processing failed: 온라인 API 서버 연결 실패: /)
  expect(error.message).not.toContain('secret')
})
