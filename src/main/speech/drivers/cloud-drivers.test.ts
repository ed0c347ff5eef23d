import { createServer, type IncomingMessage, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ErrorCode } from '../../../shared/errors.ts'
import type { STTProviderConfig } from '../../../shared/speech/types.ts'
import { AssemblyAIDriver } from './assemblyai-driver.ts'
import { DeepgramDriver } from './deepgram-driver.ts'
import type { STTDriver } from './driver.ts'
import { GoogleDriver } from './google-driver.ts'
import { CustomDriver, GroqDriver, OpenAIDriver } from './openai-compatible-drivers.ts'
import { edgeEndpoint, parseCloudSttPayload, VyraCloudDriver } from './vyra-cloud-driver.ts'

// The pauses between polls.
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }))

const KEY = 'secret-key/1?'
const PCM = Buffer.alloc(48_000, 1)
const HINTED = { language: 'ko', initialPrompt: 'Vyra Zared' }

interface Seen {
  path: string
  authorization: string | undefined
  headers: IncomingMessage['headers']
  body: string
  /** The names of a form's fields in order, with the values of the texts. */
  fields: [name: string, value: string][]
}

let server: Server
let base: string
let seen: Seen[]
let answers: { status?: number; body: unknown }[]

beforeEach(async () => {
  seen = []
  answers = []
  server = createServer(async (request, reply) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const bytes = Buffer.concat(chunks)
    const { headers, url = '' } = request
    const isForm = headers['content-type']?.startsWith('multipart/')
    const form = isForm
      ? await new Response(bytes, { headers: { 'content-type': `${headers['content-type']}` } }).formData()
      : []
    const fields = [...form].map(([name, value]): [string, string] => [
      name,
      typeof value === 'string' ? value : `${value.name} ${value.type} ${value.size}`,
    ])
    seen.push({ path: url, authorization: headers.authorization, headers, body: bytes.toString('latin1'), fields })
    const { status = 200, body } = answers.shift() ?? { status: 500, body: 'nothing left to answer' }
    reply.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => {
  server.close()
  server.closeAllConnections()
})

const config = (rest: Partial<STTProviderConfig> = {}) => ({ apiKey: ` ${KEY} `, baseUrl: `${base}//`, ...rest })

test.each([
  [new OpenAIDriver(), 'verbose_json', 'whisper-1'],
  [new GroqDriver(), 'verbose_json', 'whisper-large-v3-turbo'],
  [new CustomDriver(), 'json', 'whisper-1'],
])('$id sends the recording as a form', async (driver, format, model) => {
  const segments = [{ text: 'Hello', start: 0, end: 1, avg_logprob: 0 }]
  answers = [{ body: { text: ' Hello ', language: 'en', duration: 1.5, segments } }]
  const result = await driver.transcribe(PCM, HINTED, config({ temperature: 0 }))
  expect(result).toMatchObject({
    text: 'Hello',
    language: 'en',
    duration: 1.5,
    segments: [{ text: 'Hello', start: 0 }],
  })
  expect(seen).toMatchObject([{ path: '/audio/transcriptions', authorization: `Bearer ${KEY}` }])
  expect(seen[0]?.fields).toEqual([
    ['file', `audio.wav audio/wav ${PCM.length + 44}`],
    ['model', model],
    ['response_format', format],
    ['language', 'ko'],
    ['prompt', HINTED.initialPrompt],
    ['temperature', '0'],
  ])
})

test('deepgram sends the bare recording with everything else in the address', async () => {
  const words = [{ word: 'Hello', start: 0.1, end: 0.5, confidence: 0 }]
  const alternatives = [{ transcript: 'Hello', confidence: 0.9, detected_language: 'en', words }]
  answers = [{ body: { metadata: { duration: 0 }, results: { channels: [{ alternatives }] } } }]
  const result = await new DeepgramDriver().transcribe(PCM, { language: 'auto' }, config({ modelId: 'a&b' }))
  expect(result).toMatchObject({
    language: 'en',
    duration: 2,
    segments: [{ text: 'Hello', start: 0.1, confidence: 0.9 }],
  })
  expect(seen).toMatchObject([
    {
      path: '/v1/listen?model=a%26b&smart_format=true&punctuate=true&detect_language=true',
      authorization: `Token ${KEY}`,
      headers: { 'content-type': 'audio/wav', 'content-length': String(PCM.length + 44) },
    },
  ])
})

test('assemblyai uploads, starts a job and follows it past a refused poll', async () => {
  answers = [
    { body: { upload_url: 'https://files.invalid/1' } },
    { body: { id: 'job/1' } },
    { status: 500, body: '' },
    {
      body: {
        status: 'completed',
        text: 'Hello',
        language_code: 'ko',
        audio_duration: 2,
        words: [{ text: 'Hello', start: 100, end: 900, confidence: 0.5 }],
      },
    },
  ]
  const result = await new AssemblyAIDriver().transcribe(PCM, HINTED, config())
  expect(result).toMatchObject({ text: 'Hello', segments: [{ start: 0.1, end: 0.9, confidence: 0.5 }] })
  expect(seen.map(({ path }) => path)).toEqual(['/upload', '/transcript', '/transcript/job%2F1', '/transcript/job%2F1'])
  expect(JSON.parse(seen[1]?.body ?? '')).toEqual({
    audio_url: 'https://files.invalid/1',
    speech_model: 'best',
    punctuate: true,
    format_text: true,
    language_code: 'ko',
    word_boost: ['Vyra', 'Zared'],
  })
})

test('google gets the recording inside its request, and its key can’t change the address', async () => {
  answers = [{ body: { candidates: [{ content: { parts: [{ text: 'Hello' }] } }] } }]
  const result = await new GoogleDriver().transcribe(PCM, { initialPrompt: 'Vyra' }, config())
  expect(result).toMatchObject({ text: 'Hello', language: 'ko', duration: 2, segments: [{ end: 2, confidence: 0.99 }] })
  expect(seen[0]?.path).toBe(`/models/gemini-2.0-flash:generateContent?key=${encodeURIComponent(KEY)}`)
  const { contents, generationConfig } = JSON.parse(seen[0]?.body ?? '')
  expect(contents[0].parts[1].text).toMatch(/without any commentary\. Context hints: Vyra$/)
  expect(generationConfig).toEqual({ temperature: 0 })
})

const drivers = [new OpenAIDriver(), new GroqDriver(), new DeepgramDriver(), new AssemblyAIDriver(), new GoogleDriver()]

test.each([...drivers, new CustomDriver()])('$id never tells the key, whatever fails', async (driver: STTDriver) => {
  const output = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const texts: string[] = []
  const fail = async (settings: Partial<STTProviderConfig>) => {
    const error = await driver.transcribe(PCM, {}, settings).then(
      () => undefined,
      (thrown) => thrown,
    )
    expect(error).toMatchObject({ name: 'VyraError', code: ErrorCode.STTTranscriptionFailed })
    texts.push(error.message, JSON.stringify(await driver.testConnection(settings)))
  }
  answers = [
    { status: 403, body: `refused: ${KEY}` },
    { status: 403, body: `${'x'.repeat(95)}${KEY}` },
  ]
  await fail(config())
  await fail(config({ apiKey: `broken\n${KEY}`, baseUrl: 'http://127.0.0.1:1' }))
  await fail(config({ baseUrl: 'no address' }))
  texts.push(...output.mock.calls.map(([line]) => String(line)))
  output.mockRestore()
  expect(texts.join('\n')).toContain('***')
  for (const form of ['secret', 'key%2F1']) expect(texts.join('\n')).not.toContain(form)
})

test.each(drivers)('$id asks for a missing key without any request', async (driver) => {
  await expect(driver.transcribe(PCM, {}, config({ apiKey: '  ' }))).rejects.toThrow('API Key가 설정되지 않았습니다.')
  expect(await driver.testConnection(config({ apiKey: '' }))).toMatchObject({ success: false, latencyMs: 0 })
  expect(seen).toEqual([])
})

test('a custom endpoint needs an address but no key', async () => {
  const driver = new CustomDriver()
  await expect(driver.transcribe(PCM, {}, { baseUrl: ' ' })).rejects.toThrow('커스텀 엔드포인트 URL')
  answers = [{ body: '' }]
  const baseUrl = `${base}/audio/transcriptions`
  expect(await driver.testConnection({ baseUrl })).toMatchObject({ success: true })
  expect(seen).toMatchObject([{ path: '/audio/transcriptions', authorization: undefined }])
})

test('silence and a used-up quota are told apart from other failures', async () => {
  answers = [
    { body: { text: ' ' } },
    { status: 429, body: { error: { message: 'slow down' } } },
    { status: 401, body: '' },
  ]
  const transcribe = () => new OpenAIDriver().transcribe(PCM, {}, config())
  await expect(transcribe()).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
  await expect(transcribe()).rejects.toMatchObject({
    code: ErrorCode.QuotaExceeded,
    message: expect.stringContaining('(slow down)'),
  })
  await expect(transcribe()).rejects.toThrow('인증 실패: API Key를 확인하세요 (OpenAI API 오류 (401))')
})

const textAt: [STTDriver, (text: unknown) => unknown][] = [
  [new OpenAIDriver(), (text) => ({ text, segments: 'none', duration: '2' })],
  [new CustomDriver(), (text) => ({ text, language: 5 })],
  [
    new DeepgramDriver(),
    (text) => ({ results: { channels: [{ alternatives: [{ transcript: text, words: [null] }] }] } }),
  ],
  [new AssemblyAIDriver(), (text) => ({ status: 'completed', text, words: null })],
  [new GoogleDriver(), (text) => ({ candidates: [{ content: { parts: [{ text }] } }] })],
]

test.each(textAt)('$id takes only a text that is there and blank for silence', async (driver, replyWith) => {
  const hear = (body: unknown) => {
    const before = driver.id === 'assemblyai' ? [{ upload_url: 'https://files.invalid/1' }, { id: '1' }] : []
    answers = [...before, body].map((each) => ({ body: each }))
    return driver.transcribe(PCM, {}, config())
  }
  await expect(hear(replyWith(' '))).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
  expect(await hear(replyWith('Hello'))).toMatchObject({ text: 'Hello', language: 'ko', duration: 2 })
  const job = driver.id === 'assemblyai' && { status: 'completed' }
  const refusals = [
    { ...(replyWith('') as object), error: 'no credit' },
    { error: { message: 'no credit' } },
    { error: 'no credit' },
    { promptFeedback: { blockReason: 'no credit' } },
  ]
  for (const refusal of refusals) {
    await expect(hear({ ...refusal, ...job })).rejects.toMatchObject({
      code: ErrorCode.STTTranscriptionFailed,
      message: expect.stringContaining('no credit'),
    })
  }
  for (const nothing of [{ ...job }, replyWith(null), replyWith({})]) {
    await expect(hear(nothing)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
  }
  if (!job) await expect(hear(null)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
})

const gateway = (url = base, token: string | null = 'token') => ({
  getAccessToken: async () => token,
  getSupabaseUrl: () => url,
  getAnonKey: () => 'publishable',
})
const PAYLOAD = {
  transcript: ' Hello ',
  confidence: 0.8,
  language_code: 'zh-Hant',
  duration_seconds: 1.5,
  provider: 'p.1',
}

test('the managed provider is asked in the name of the signed-in account', async () => {
  answers = [{ body: PAYLOAD }, { status: 400, body: '' }, { status: 200, body: '' }, { status: 200, body: 'no JSON' }]
  const driver = new VyraCloudDriver(gateway(`${base}/some/path`))
  expect(await driver.transcribe(PCM, HINTED)).toMatchObject({ text: 'Hello', language: 'zh-Hant', duration: 1.5 })
  expect(seen).toMatchObject([
    {
      path: '/functions/v1/stt-proxy',
      authorization: 'Bearer token',
      headers: { apikey: 'publishable' },
      fields: [
        ['audio', `recording.wav audio/wav ${PCM.length + 44}`],
        ['language_code', 'ko'],
      ],
    },
  ])
  expect([await driver.testConnection(), await driver.testConnection()]).toMatchObject([
    { success: true },
    { success: false },
  ])
  await expect(driver.transcribe(PCM, {})).rejects.toThrow('응답이 올바르지 않습니다')
  await expect(new VyraCloudDriver(gateway(base, null)).transcribe(PCM, {})).rejects.toThrow('로그인과 Supabase 설정')
})

test('the account’s token goes only to safe addresses', () => {
  for (const url of ['http://example.com', 'https://user@example.com', 'ftp://127.0.0.1', 'nonsense', '']) {
    expect(() => edgeEndpoint(url)).toThrow('서버 설정이 올바르지 않습니다')
  }
  expect(edgeEndpoint('https://example.com/x')).toBe('https://example.com/functions/v1/stt-proxy')
})

test.each([
  { confidence: 1.1 },
  { language_code: 'zh-Hant-TW' },
  { transcript: 'x'.repeat(1_000_001) },
  { duration_seconds: -1 },
  { provider: 'Capital' },
  { provider: undefined },
])('a managed answer with %o is refused', (change) => {
  expect(() => parseCloudSttPayload({ ...PAYLOAD, ...change })).toThrow('응답이 올바르지 않습니다')
})
