/** Takes the local speech engine's place: the same command line and the same HTTP interface. */
import { existsSync, fstatSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { setTimeout as delay } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { readFocusedField } from './focus/focused-field.ts'
import { readForm } from './form.ts'
import { Models, type Slot } from './models.ts'
import { canRecognise, recognise, type Segment } from './recognition.ts'
import { readScript, takeFault } from './script.ts'

const BYTES_PER_SECOND = 32_000

const { values: options } = parseArgs({
  options: { port: { type: 'string', default: '18765' }, 'models-dir': { type: 'string', default: 'models' } },
})
/** Models that answer sooner and hear less well. */
const SMALL_MODELS = ['tiny', 'base', 'small']
const models = new Models(options['models-dir'])

type Answer = { status?: number; body: Record<string, unknown> | string }
interface Request {
  json(): Record<string, string>
  form(): Map<string, Buffer>
  /** Aborted when nobody waits for the answer any more. */
  caller: AbortSignal
}

const ROUTES: Record<string, (request: Request) => Answer | Promise<Answer>> = {
  'GET /health': () => ({ body: { status: 'ok', gpu: readScript().gpu ?? false } }),
  'POST /shutdown': () => {
    setImmediate(() => process.exit(0))
    return { body: { status: 'stopping' } }
  },
  'POST /load': async (request) => {
    const { model_id: modelId = '', slot = 'primary' } = request.json()
    await models.load(modelId, slot as Slot)
    return { body: { model_id: modelId, slot } }
  },
  'POST /unload': (request) => {
    const { slot = 'primary' } = request.json()
    models.unload(slot as Slot)
    return { body: { slot } }
  },
  'POST /transcribe': transcribe,
  'POST /download': (request) => {
    if (models.isDownloading) return { status: 409, body: 'A download is already running' }
    const { model_id: modelId = '' } = request.json()
    if (models.isPresent(modelId)) return { body: { status: 'done' } }
    models.startDownload(modelId)
    return { body: { status: 'running' } }
  },
  'GET /download/status': () => ({ body: models.downloadStatus() }),
  'POST /download/cancel': () => {
    models.cancelDownload()
    return { body: {} }
  },
  'GET /uia/focus': async () => {
    const { focus } = readScript()
    return { body: focus ? { available: true, capturedAt: Date.now(), ...focus } : await readFocusedField() }
  },
  'POST /diarize': diarize,
}

async function transcribe(request: Request): Promise<Answer> {
  const form = request.form()
  const modelId = form.get('model_id')?.toString()
  if (!models.isLoaded(modelId)) return { status: 409, body: `Model not loaded: ${modelId ?? 'primary'}` }
  const pcm = form.get('audio') ?? Buffer.alloc(0)
  const duration = pcm.length / BYTES_PER_SECOND
  const script = readScript()
  const isPartial = form.get('partial')?.toString() === 'true'
  const text = isPartial ? (script.partialText ?? script.text) : script.text
  const whole = (content: string): Segment[] => [{ text: content, start: 0, end: duration, avg_logprob: -0.1 }]
  let segments: Segment[]
  if (text !== undefined) segments = text ? whole(text) : []
  else if (canRecognise())
    segments = await recognise(pcm, isPartial || SMALL_MODELS.includes(models.inUse(modelId)), request.caller)
  else segments = whole(`The speech engine's stand-in got ${duration.toFixed(1)} seconds of audio.`)
  const asked = form.get('language')?.toString()
  return {
    body: {
      text: segments.map((segment) => segment.text).join(' '),
      language: script.language ?? (asked && asked !== 'auto' ? asked : 'en'),
      duration,
      segments,
    },
  }
}

/** Hears one speaker for each ten seconds, in turn. */
function diarize(request: Request): Answer {
  const form = request.form()
  const duration = ((form.get('audio')?.length ?? 44) - 44) / BYTES_PER_SECOND
  const speakers = Number(form.get('num_speakers')) || 2
  const segments = Array.from({ length: Math.ceil(duration / 10) }, (_, turn) => ({
    start: turn * 10,
    end: Math.min(duration, turn * 10 + 10),
    speaker: `SPEAKER_0${turn % speakers}`,
  }))
  return { body: { segments, num_speakers: Math.min(speakers, segments.length) } }
}

const server = createServer(async (message, reply) => {
  const path = (message.url ?? '').split('?')[0] ?? ''
  const body = await readBody(message).catch(() => null)
  // The caller has given up.
  if (!body) return
  const fault = takeFault(path)
  if (fault?.kind === 'crash') process.kill(process.pid, 'SIGKILL')
  if (fault?.kind === 'hang') return
  if (fault?.until) while (!existsSync(fault.until)) await delay(10)
  else if (fault?.kind === 'slow') await delay(fault.delayMs ?? 1_000)
  let answer: Answer
  const caller = new AbortController()
  reply.once('close', () => caller.abort())
  try {
    const request: Request = {
      caller: caller.signal,
      json: () => JSON.parse(body.toString() || '{}'),
      form: () => readForm(body, message.headers['content-type'] ?? ''),
    }
    const route = ROUTES[`${message.method} ${path}`]
    if (fault?.kind === 'refuse') answer = { status: fault.status ?? 500, body: fault.body ?? 'Refused' }
    else if (route) answer = await route(request)
    else answer = { status: 404, body: { message: 'Not found' } }
  } catch (error) {
    answer = { status: 500, body: { message: String(error) } }
  }
  const isText = typeof answer.body === 'string'
  reply.writeHead(answer.status ?? 200, { 'Content-Type': isText ? 'text/plain' : 'application/json' })
  reply.end(isText ? answer.body : JSON.stringify(answer.body))
})
server.requestTimeout = 0
server.listen(Number(options.port), '127.0.0.1', () => {
  console.log(`Speech engine's stand-in listens on ${options.port}, recognition: ${canRecognise()}`)
})

// Its starter holds the other end: when that is gone, nobody needs the engine.
if (fstatSync(0).isSocket()) process.stdin.on('end', () => process.exit(0)).resume()

async function readBody(message: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of message) chunks.push(chunk)
  return Buffer.concat(chunks)
}
