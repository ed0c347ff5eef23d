import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type SpeechServices, startSpeechServices } from '../../../../outside/speech-services/server.ts'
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
const HINTED = { language: 'ko', initialPrompt: '앞에서 한 말 용어: Vyra Zared, 한빛.' }

let services: SpeechServices

beforeEach(async () => {
  services = await startSpeechServices()
})
afterEach(() => services.close())

const answer = (...answers: SpeechServices['answers']) => services.answers.push(...answers)
const config = (driver: STTDriver, rest: Partial<STTProviderConfig> = {}) => ({
  apiKey: ` ${KEY} `,
  baseUrl: `${services.url}/${driver.id}//`,
  ...rest,
})

test.each<[STTDriver, string, string | undefined, string]>([
  [new OpenAIDriver(), 'whisper-1', undefined, 'verbose_json'],
  [new OpenAIDriver(), 'gpt-4o-transcribe', 'gpt-4o-transcribe', 'json'],
  [new GroqDriver(), 'whisper-large-v3-turbo', 'distil-whisper-large-v3-en', 'verbose_json'],
  [new CustomDriver(), 'whisper-1', undefined, 'json'],
])('$0.id sends the recording as a form, for $1', async (driver, model, modelId, format) => {
  const segments = [{ text: 'Hello', start: 0, end: 1, avg_logprob: 0 }]
  answer({ body: { text: ' Hello ', language: 'en', duration: 1.5, segments } })
  const result = await driver.transcribe(PCM, HINTED, config(driver, { temperature: 0, modelId }))
  expect(result).toMatchObject({
    text: 'Hello',
    language: 'en',
    duration: 1.5,
    segments: [{ text: 'Hello', start: 0 }],
  })
  expect(services.requests).toMatchObject([{ path: '/audio/transcriptions', authorization: `Bearer ${KEY}` }])
  expect(services.requests[0]?.fields).toEqual([
    ['file', `audio.wav audio/wav ${PCM.length + 44}`],
    ['model', model],
    ['response_format', format],
    ['language', 'ko'],
    ['prompt', '앞에서 한 말 용어: Vyra Zared 한빛.'],
    ['temperature', '0'],
  ])
})

test('deepgram sends the bare recording with everything else in the address', async () => {
  const driver = new DeepgramDriver()
  const words = [{ word: 'Hello', start: 0.1, end: 0.5, confidence: 0 }]
  const channels = [{ detected_language: 'en', alternatives: [{ transcript: 'Hello', confidence: 0.9, words }] }]
  const heard = { body: { metadata: { duration: 0 }, results: { channels } } }
  answer(heard, heard)
  const result = await driver.transcribe(PCM, { ...HINTED, language: 'auto' }, config(driver))
  expect(result).toMatchObject({
    language: 'en',
    duration: 2,
    segments: [{ text: 'Hello', start: 0.1, confidence: 0.9 }],
  })
  await driver.transcribe(PCM, HINTED, config(driver, { modelId: 'a&b' }))
  const terms = (field: string) => `${field}=Vyra+Zared&${field}=${encodeURIComponent('한빛')}`
  expect(services.requests).toMatchObject([
    {
      path: `/v1/listen?model=nova-3&smart_format=true&punctuate=true&detect_language=true&${terms('keyterm')}`,
      authorization: `Token ${KEY}`,
      headers: { 'content-type': 'audio/wav', 'content-length': String(PCM.length + 44) },
    },
    { path: `/v1/listen?model=a%26b&smart_format=true&punctuate=true&language=ko&${terms('keywords')}` },
  ])
})

test('assemblyai uploads, starts a job and follows it past a refused poll', async () => {
  const driver = new AssemblyAIDriver()
  const done = {
    status: 'completed',
    text: 'Hello',
    language_code: 'ko',
    audio_duration: 2,
    words: [{ text: 'Hello', start: 100, end: 900, confidence: 0.5 }],
  }
  answer(
    { body: { upload_url: 'https://files.invalid/1' } },
    { body: { id: 'job/1' } },
    { status: 500, body: '' },
    { body: done },
  )
  // Earlier versions stored a model that is gone.
  const result = await driver.transcribe(PCM, HINTED, config(driver, { modelId: 'best' }))
  expect(result).toMatchObject({ text: 'Hello', segments: [{ start: 0.1, end: 0.9, confidence: 0.5 }] })
  expect(services.requests.map(({ path }) => path)).toEqual([
    '/upload',
    '/transcript',
    '/transcript/job%2F1',
    '/transcript/job%2F1',
  ])
  expect(JSON.parse(Buffer.from(services.requests[1]?.body ?? '', 'latin1').toString())).toEqual({
    audio_url: 'https://files.invalid/1',
    speech_models: ['universal-3-5-pro', 'universal-2'],
    punctuate: true,
    format_text: true,
    language_code: 'ko',
    keyterms_prompt: ['Vyra Zared', '한빛'],
  })
})

test('google gets the recording inside its request, and its key can’t change the address', async () => {
  const driver = new GoogleDriver()
  const parts = [{ text: 'Somebody greets', thought: true }, { text: 'Hello' }, { text: ' there' }]
  answer({ body: { candidates: [{ content: { parts } }] } })
  const result = await driver.transcribe(PCM, { initialPrompt: 'Vyra' }, config(driver))
  expect(result).toMatchObject({
    text: 'Hello there',
    language: 'auto',
    duration: 2,
    segments: [{ end: 2, confidence: 0.99 }],
  })
  expect(services.requests[0]?.path).toBe(`/models/gemini-flash-latest:generateContent?key=${encodeURIComponent(KEY)}`)
  const { contents, generationConfig } = JSON.parse(services.requests[0]?.body ?? '')
  expect(contents[0].parts[1].text).toMatch(/without any commentary\. Context hints: Vyra$/)
  expect(generationConfig).toEqual({ temperature: 0 })
})

test('google writes nothing for silence, and what it breaks off is no transcript', async () => {
  const driver = new GoogleDriver()
  const content = { parts: [{ text: 'Half of a' }] }
  answer(
    { body: { candidates: [{ content: { role: 'model' }, finishReason: 'STOP' }] } },
    { body: { candidates: [{ content, finishReason: 'RECITATION' }] } },
  )
  const hear = () => driver.transcribe(PCM, {}, config(driver))
  await expect(hear()).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
  await expect(hear()).rejects.toMatchObject({
    reason: { key: 'error.speechRefused', values: { reason: 'RECITATION' } },
  })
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
    texts.push(error.message, JSON.stringify(error), JSON.stringify(await driver.testConnection(settings)))
  }
  for (const status of [400, 403]) {
    answer({ status, body: `refused: ${KEY}` }, { status, body: `${'x'.repeat(195)}${KEY}` })
    await fail(config(driver))
  }
  await fail(config(driver, { apiKey: `broken\n${KEY}`, baseUrl: 'http://127.0.0.1:1' }))
  await fail(config(driver, { baseUrl: 'no address' }))
  texts.push(...output.mock.calls.map(([line]) => String(line)))
  output.mockRestore()
  expect(texts.join('\n')).toContain('***')
  for (const form of ['secret', 'key%2F1']) expect(texts.join('\n')).not.toContain(form)
})

test.each(drivers)('$id asks for a missing key without any request', async (driver) => {
  const transcribe = driver.transcribe(PCM, {}, config(driver, { apiKey: '  ' }))
  await expect(transcribe).rejects.toThrow('API Key가 설정되지 않았습니다.')
  expect(await driver.testConnection(config(driver, { apiKey: '' }))).toMatchObject({ success: false, latencyMs: 0 })
  expect(services.requests).toEqual([])
})

test.each(drivers)('$id is tested with the user’s own model, and says what the service says', async (driver) => {
  const refusal = 'There is no such model'
  if (driver.id === 'assemblyai') {
    answer({ body: { upload_url: 'https://files.invalid/1' } }, { status: 400, body: { error: refusal } })
  } else answer({ status: 400, body: { err_msg: refusal, error: { message: refusal } } })
  expect(await driver.testConnection(config(driver, { modelId: 'nova-0' }), HINTED)).toMatchObject({
    success: false,
    reason: { key: 'error.speechRefused', values: { reason: refusal } },
  })
  expect(JSON.stringify(services.requests.at(-1))).toContain('nova-0')
})

test('a test that gets no answer ends after 10 s', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const driver = new OpenAIDriver()
  vi.spyOn(driver, 'transcribe').mockReturnValue(new Promise(() => {}))
  const outcome = driver.testConnection(config(driver))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await outcome).toMatchObject({ success: false, latencyMs: 10_000, reason: { key: 'error.timeout' } })
})

test('a tone in which nobody speaks passes the test', async () => {
  const driver = new AssemblyAIDriver()
  const silent = { status: 'error', error: 'language_detection cannot be performed on files with no spoken audio.' }
  answer(
    { body: { upload_url: 'https://files.invalid/1' } },
    { body: { id: '1' } },
    { body: silent },
    { body: { text: '' } },
  )
  expect(await driver.testConnection(config(driver), HINTED)).toMatchObject({ success: true })
  const openai = new OpenAIDriver()
  expect(await openai.testConnection(config(openai), HINTED)).toMatchObject({ success: true })
})

test('a custom endpoint needs an address but no key', async () => {
  const driver = new CustomDriver()
  await expect(driver.transcribe(PCM, {}, { baseUrl: ' ' })).rejects.toThrow('커스텀 엔드포인트 URL')
  answer({ body: { text: '' } })
  const baseUrl = `${services.url}/custom/audio/transcriptions`
  expect(await driver.testConnection({ baseUrl })).toMatchObject({ success: true })
  expect(services.requests).toMatchObject([{ path: '/audio/transcriptions', authorization: undefined }])
})

test('an own server writes lines, and notes for silence', async () => {
  const driver = new CustomDriver()
  const hear = (text: string) => {
    answer({ body: { text } })
    return driver.transcribe(PCM, {}, config(driver))
  }
  expect(await hear(' Hi Anna.\n [BLANK_AUDIO]\n Thanks (really).\n')).toMatchObject({
    text: 'Hi Anna. Thanks (really).',
  })
  await expect(hear(' [BLANK_AUDIO]\n')).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
})

test('an address without a speech service is told from a model that isn’t there', async () => {
  const driver = new CustomDriver()
  const reasonFor = async (body: unknown, baseUrl?: string, status = 404) => {
    answer({ status, body })
    return (await driver.testConnection(config(driver, baseUrl ? { baseUrl } : {}))).reason?.key
  }
  expect(await reasonFor('File Not Found (/audio/transcriptions)')).toBe('error.speechAddress')
  expect(await reasonFor({ detail: 'Method Not Allowed' }, undefined, 405)).toBe('error.speechAddress')
  expect(await reasonFor('<!doctype html>', undefined, 200)).toBe('error.speechAddress')
  expect(await reasonFor({ error: { message: 'no model x' } })).toBe('error.speechRefused')
  expect(await reasonFor('', 'ftp://127.0.0.1:8000')).toBe('error.speechAddress')
  const nobodyThere = 'http://127.0.0.1:49151'
  expect(await reasonFor('', nobodyThere)).toBe('error.speechAddress')
  expect(await reasonFor('', config(driver).baseUrl?.replace('http:', 'https:'))).toBe('error.speechAddress')
})

test('silence and a used-up quota are told apart from other failures', async () => {
  answer({ body: { text: ' ' } }, { status: 429, body: { error: { message: 'slow down' } } }, { status: 401, body: '' })
  const driver = new OpenAIDriver()
  const transcribe = () => driver.transcribe(PCM, {}, config(driver))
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
    answer(...[...before, body].map((each) => ({ body: each })))
    return driver.transcribe(PCM, {}, config(driver))
  }
  await expect(hear(replyWith(' '))).rejects.toMatchObject({ code: ErrorCode.STTNoAudioData })
  expect(await hear(replyWith('Hello'))).toMatchObject({ text: 'Hello', language: 'auto', duration: 2 })
  const job = driver.id === 'assemblyai' && { status: 'completed' }
  for (const nothing of [{ error: 'no credit', ...job }, replyWith(null), replyWith({})]) {
    await expect(hear(nothing)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
  }
  if (!job) await expect(hear(null)).rejects.toMatchObject({ code: ErrorCode.STTTranscriptionFailed })
})

const gateway = (url = services.url, token: string | null = 'token') => ({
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
  answer({ body: PAYLOAD }, { status: 400, body: '' }, { status: 200, body: '' }, { status: 200, body: 'no JSON' })
  const driver = new VyraCloudDriver(gateway(`${services.url}/some/path`))
  expect(await driver.transcribe(PCM, HINTED)).toMatchObject({ text: 'Hello', language: 'zh-Hant', duration: 1.5 })
  expect(services.requests).toMatchObject([
    {
      service: 'functions',
      path: '/v1/stt-proxy',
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
  await expect(new VyraCloudDriver(gateway(services.url, null)).transcribe(PCM, {})).rejects.toThrow(
    '로그인과 Supabase 설정',
  )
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
