import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { get } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { pcmToWav } from '../src/main/audio/wav.ts'
import { type ModelHome, startModelHome } from './model-home.ts'

/** The program as it runs for a user, with a model that has learnt nothing and a home of models on this machine. */
const folder = mkdtempSync(join(tmpdir(), 'speech-engine-test-'))
const hissAt = (sample: number) => ((sample * 7919) % 9000) - 4500
const soundOf = (sampleAt: (sample: number) => number) =>
  Buffer.from(Int16Array.from({ length: 32_000 }, (_, sample) => sampleAt(sample)).buffer)
/** As loud and as soft by turns as a voice. */
const noise = soundOf((sample) => hissAt(sample) / (sample % 8000 < 5000 ? 1 : 20))

const headers = { 'X-Engine-Key': 'key' }
let engine: ChildProcess
let base = ''
let home: ModelHome
let model: Buffer

beforeAll(async () => {
  home = await startModelHome()
  model = home.model
  const port = String(21_000 + (process.pid % 9_000))
  base = `http://127.0.0.1:${port}`
  const { SPEECH_ENGINE_SCRIPT: _, ...environment } = process.env
  engine = spawn(process.execPath, [join(import.meta.dirname, 'main.ts'), '--port', port, '--models-dir', folder], {
    env: { ...environment, SPEECH_MODELS_URL: home.address, SPEECH_ENGINE_KEY: 'key' },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  await once(engine.stdout as NodeJS.ReadableStream, 'data')
})
afterAll(async () => {
  engine.kill()
  home.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

function place(id: string, content: Buffer): void {
  mkdirSync(join(folder, id), { recursive: true })
  writeFileSync(join(folder, id, 'model.bin'), content)
}

async function post(path: string, body: Record<string, unknown> = {}) {
  const reply = await fetch(base + path, { method: 'POST', headers, body: JSON.stringify(body) })
  const text = await reply.text()
  return { status: reply.status, text, json: text.startsWith('{') ? JSON.parse(text) : {} }
}

async function transcribe(pcm: Buffer, fields: Record<string, string> = {}) {
  const form = new FormData()
  form.set('audio', new Blob([new Uint8Array(pcm)]), 'audio.pcm')
  for (const [name, value] of Object.entries(fields)) form.set(name, value)
  const reply = await fetch(`${base}/transcribe`, { method: 'POST', headers, body: form })
  return { status: reply.status, ...(reply.ok ? await reply.json() : { text: await reply.text() }) }
}

async function downloaded(): Promise<Record<string, unknown>> {
  for (;;) {
    const status = await (await fetch(`${base}/download/status`, { headers })).json()
    if (status.status !== 'running') return status
    expect(status.percent).toBeLessThan(100)
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
}

const workers = () =>
  execFileSync('pgrep', ['-P', String(engine.pid), '-f', '(whisper|binding)-worker'], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map(Number)

test('Whisper answers with segments, from either slot, and leaves out silence', async () => {
  expect(await transcribe(noise)).toMatchObject({ status: 409 })
  place('tiny', model)
  place('base', model)
  expect(await post('/load', { model_id: 'tiny', slot: 'primary' })).toMatchObject({ status: 200 })
  expect(await post('/load', { model_id: 'base', slot: 'aux' })).toMatchObject({ status: 200 })
  const whole = { text: 'speech', duration: 2, segments: [{ text: 'speech', end: 2 }] }
  expect(await transcribe(noise, { language: 'ko' })).toMatchObject({ ...whole, language: 'ko' })
  expect(await transcribe(noise, { model_id: 'base', partial: 'true', initial_prompt: ' speech' })).toMatchObject(whole)
  expect(await transcribe(Buffer.alloc(64_000), { vad_filter: 'true' })).toMatchObject({ text: '', segments: [] })
  expect(await transcribe(soundOf(hissAt))).toMatchObject({ text: '', segments: [] })
  const overdriven = soundOf((sample) => (sample % (sample % 8000 < 4000 ? 20 : 200) < 10 ? 32_767 : -32_767))
  expect(await transcribe(overdriven, { vad_filter: 'true' })).toMatchObject(whole)
  expect(await transcribe(noise, { languages: 'fr,en' })).toMatchObject({ language: 'fr' })
  expect(await transcribe(noise, { language: 'xx' })).toMatchObject({ status: 500 })
  const several = await Promise.all([transcribe(noise), transcribe(noise), transcribe(noise)])
  expect(several.map(({ status }) => status)).toEqual([200, 200, 200])
  const last = transcribe(noise)
  await new Promise((resolve) => setTimeout(resolve, 100))
  await post('/load', { model_id: 'base', slot: 'primary' })
  expect(await last).toMatchObject(whole)
  await post('/load', { model_id: 'tiny', slot: 'primary' })
  await post('/unload', { slot: 'aux' })
  expect(await transcribe(noise, { model_id: 'base' })).toMatchObject({ status: 409 })
})

test('words survive a recogniser that dies under them, and a preview runs beside them', async () => {
  // Those of the models that were unloaded before take a moment to end.
  const first = await vi.waitUntil(() => (workers().length === 1 ? workers()[0] : undefined), 60_000)
  const words = transcribe(noise)
  const preview = transcribe(noise, { partial: 'true' })
  process.kill(first, 'SIGKILL')
  expect(await words).toMatchObject({ status: 200, text: 'speech' })
  expect(await preview).toMatchObject({ status: 200, text: 'speech' })
  expect(workers()).toHaveLength(2)
})

test('a model that is damaged or larger than the memory is refused with a reason, and the next load works', async () => {
  place('large-v3', model)
  truncateSync(join(folder, 'large-v3/model.bin'), 1e12)
  const tooLarge = await post('/load', { model_id: 'large-v3', slot: 'primary' })
  rmSync(join(folder, 'large-v3'), { recursive: true })
  expect(tooLarge).toMatchObject({ status: 500, json: { reason: 'memory' } })
  for (const length of [4, 4_000_000, model.length - 1]) {
    place('small', model.subarray(0, length))
    const refused = await post('/load', { model_id: 'small', slot: 'primary' })
    expect(refused).toMatchObject({ status: 500, json: { reason: 'damaged' } })
    expect(existsSync(join(folder, 'small/model.bin'))).toBe(false)
  }
  expect(await post('/load', { model_id: '../tiny', slot: 'primary' })).toMatchObject({ status: 500 })
  expect(await post('/load', { model_id: 'tiny', slot: 'primary' })).toMatchObject({ status: 200 })
  expect(await transcribe(noise)).toMatchObject({ text: 'speech' })
})

test('a download goes on where it broke off, and a wrong file never becomes a model', async () => {
  const file = join(folder, 'medium/model.bin')
  home.troubles = ['damage']
  expect((await post('/download', { model_id: 'medium' })).json).toEqual({ status: 'running' })
  expect(await post('/download', { model_id: 'base' })).toMatchObject({ status: 409 })
  expect(await downloaded()).toMatchObject({ status: 'error', message: expect.stringMatching(/damaged/) })
  expect(existsSync(file)).toBe(false)
  home.troubles = ['break', 'page', 'page', 'page', 'page']
  await post('/download', { model_id: 'medium' })
  expect(await downloaded()).toMatchObject({ status: 'done', percent: 100, total_bytes: model.length })
  expect(home.starts.at(-1)).toBeGreaterThan(0)
  expect(readFileSync(file).equals(model)).toBe(true)
  expect(readdirSync(join(folder, 'medium'))).toEqual(['model.bin'])
  expect((await post('/download', { model_id: 'medium' })).json).toEqual({ status: 'done' })
  writeFileSync(file, model.subarray(0, 4_000_000))
  expect((await post('/load', { model_id: 'medium', slot: 'aux' })).json).toMatchObject({ reason: 'damaged' })
  expect(existsSync(file)).toBe(false)
  // A model that isn't there is fetched by its load.
  expect(await post('/load', { model_id: 'large-v3', slot: 'aux' })).toMatchObject({ status: 200 })
})

test('neither a web page nor another user gets anything out of the engine', async () => {
  const statusWith = async (headers: Record<string, string>) =>
    await new Promise((resolve) => get(`${base}/uia/focus`, { headers }, (reply) => resolve(reply.resume().statusCode)))
  const key = { 'X-Engine-Key': 'key' }
  expect(await statusWith({ ...key, Origin: 'https://example.org' })).toBe(403)
  expect(await statusWith({ ...key, Host: 'example.org' })).toBe(403)
  expect(await statusWith({})).toBe(403)
  expect((await fetch(`${base}/shutdown`, { method: 'POST' })).status).toBe(403)
  expect(await statusWith(key)).toBe(200)
})

test('two voices are told apart, with models that are fetched first', async () => {
  const pcm = Int16Array.from({ length: 16_000 * 16 }, (_, sample) => {
    const second = sample / 16_000
    return second % 8 > 7 ? 0 : 12_000 * Math.sin(2 * Math.PI * (second < 8 ? 200 : 1800) * second)
  })
  const form = new FormData()
  form.set('audio', new Blob([pcmToWav(new Uint8Array(pcm.buffer))]), 'audio.wav')
  form.set('num_speakers', '2')
  const { segments, num_speakers } = await (
    await fetch(`${base}/diarize`, { method: 'POST', headers, body: form })
  ).json()
  expect(num_speakers).toBe(2)
  const speakerAt = (second: number) =>
    segments.find(({ start, end }: { start: number; end: number }) => start <= second && second <= end)?.speaker
  expect([speakerAt(3), speakerAt(7.5), speakerAt(12)].sort()).toEqual(['SPEAKER_00', 'SPEAKER_01', undefined])
  const refused = await fetch(`${base}/diarize`, { method: 'POST', headers, body: new FormData() })
  expect([refused.status, await refused.json()]).toEqual([500, { message: 'The recording is no WAV file' }])
})
