/** The speech engine: recognises speech and reads the focused field, for whoever asks over HTTP on this machine. */
import { createHmac } from 'node:crypto'
import { existsSync, fstatSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { setTimeout as delay } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { readFocusedField } from './focus/focused-field.ts'
import { editLinuxField, listenToLinuxDesktop } from './focus/linux-field.ts'
import { startWindowsReader } from './focus/windows-field.ts'
import { readForm } from './form.ts'
import { BYTES_PER_SECOND } from './loudness.ts'
import { isModelBuiltIn } from './models/model-files.ts'
import { ModelRefusal, ModelSlots, type Slot } from './models/model-slots.ts'
import { tellSpeakersApart } from './speakers/diarization.ts'
import { isScripted, readScript, scriptedTurns, takeFault } from './steering.ts'

const { values: options } = parseArgs({
  options: { port: { type: 'string', default: '18765' }, 'models-dir': { type: 'string', default: 'models' } },
})
const models = new ModelSlots(options['models-dir'])

type Answer = { status?: number; body: Record<string, unknown> | string }
interface Request {
  json(): Record<string, string>
  form(): Map<string, Buffer>
  /** Aborted when nobody waits for the answer any more. */
  caller: AbortSignal
}

const ROUTES: Record<string, (request: Request) => Answer | Promise<Answer>> = {
  'GET /health': () => ({
    body: { status: 'ok', gpu: readScript().gpu ?? models.usesGraphicsCard, built_in: !isScripted && isModelBuiltIn() },
  }),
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
    if (models.downloads.isRunning) return { status: 409, body: 'A download is already running' }
    const { model_id: modelId = '' } = request.json()
    if (models.isPresent(modelId)) return { body: { status: 'done' } }
    models.startDownload(modelId)
    return { body: { status: 'running' } }
  },
  'GET /download/status': () => ({ body: models.downloads.describe() }),
  'POST /download/cancel': () => {
    models.downloads.cancel()
    return { body: {} }
  },
  'GET /uia/focus': async () => {
    const { focus } = readScript()
    return { body: focus ? { available: true, capturedAt: Date.now(), ...focus } : await readFocusedField() }
  },
  'POST /uia/edit': async (request) => ({ body: { answer: await editLinuxField(request.json()).catch(() => null) } }),
  'POST /diarize': diarize,
}

async function transcribe({ form, caller }: Request): Promise<Answer> {
  const fields = form()
  const field = (name: string) => fields.get(name)?.toString() ?? ''
  const recogniser = models.find(field('model_id'))
  if (!recogniser) return { status: 409, body: `Model not loaded: ${field('model_id') || 'primary'}` }
  const pcm = fields.get('audio') ?? Buffer.alloc(0)
  const language = field('language') || 'auto'
  const isPartial = field('partial') === 'true'
  const listensLonger = field('listen_longer') === 'true'
  const heard = await recogniser.hear(pcm, {
    language,
    languages: field('languages').split(',').filter(Boolean),
    prompt: field('initial_prompt'),
    leavesOutSilence: field('vad_filter') === 'true',
    isPartial,
    listensLonger,
    caller,
  })
  if (!isPartial) console.log(`Recognised by ${recogniser.name}`)
  return {
    body: {
      text: heard.text,
      language: heard.language ?? (language === 'auto' ? 'en' : language),
      duration: pcm.length / BYTES_PER_SECOND,
      segments: heard.segments,
    },
  }
}

async function diarize({ form, caller }: Request): Promise<Answer> {
  const fields = form()
  const wav = fields.get('audio') ?? Buffer.alloc(0)
  const speakers = Number(fields.get('num_speakers')) || 0
  const turns = isScripted
    ? scriptedTurns(wav, speakers)
    : await tellSpeakersApart(options['models-dir'], wav, speakers, caller)
  return {
    body: {
      segments: turns.map((turn) => ({ ...turn, speaker: `SPEAKER_${String(turn.speaker).padStart(2, '0')}` })),
      num_speakers: new Set(turns.map(({ speaker }) => speaker)).size,
    },
  }
}

/** A web page can reach this port too, and must neither read what is typed nor end the engine. */
function isFromWebPage({ headers }: IncomingMessage): boolean {
  return headers.origin !== undefined || !/^(127\.0\.0\.1|localhost)(:|$)/.test(headers.host ?? '')
}

const KEY = process.env.SPEECH_ENGINE_KEY ?? ''

/** Whoever else uses this machine reaches the port as well. Started by hand, without a key, the engine answers all. */
function hasKey({ headers }: IncomingMessage): boolean {
  return KEY === '' || headers['x-engine-key'] === KEY
}

/** Shows the program that it is this engine which has the port, before the key is told to anybody. */
function proofFor({ headers }: IncomingMessage): string {
  return createHmac('sha256', KEY).update(`${headers['x-challenge']} ${options.port}`).digest('hex')
}

const server = createServer(async (message, reply) => {
  const path = (message.url ?? '').split('?')[0] ?? ''
  if (isFromWebPage(message) || (path !== '/health' && path !== '/proof' && !hasKey(message))) {
    reply.writeHead(403).end()
    return
  }
  if (path === '/proof') {
    reply.writeHead(204, { 'X-Proof': proofFor(message) }).end()
    return
  }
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
    const reason = error instanceof ModelRefusal && { reason: error.reason }
    answer = { status: 500, body: { message: causeOf(error), ...reason } }
  }
  const isText = typeof answer.body === 'string'
  reply.writeHead(answer.status ?? 200, { 'Content-Type': isText ? 'text/plain' : 'application/json' })
  reply.end(isText ? answer.body : JSON.stringify(answer.body))
})
server.requestTimeout = 0
server.listen(Number(options.port), '127.0.0.1', () => {
  console.log(`The speech engine listens on ${options.port}`)
  if (process.platform === 'linux') listenToLinuxDesktop().catch(() => {})
  if (process.platform === 'win32') startWindowsReader()
})

// Its starter holds the other end: when that is gone, nobody needs the engine.
const input = fstatSync(0)
if (process.platform === 'win32' ? input.isFIFO() : input.isSocket())
  process.stdin.on('end', () => process.exit(0)).resume()

function causeOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

async function readBody(message: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of message) chunks.push(chunk)
  return Buffer.concat(chunks)
}
