import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setImmediate as nextTurn, setTimeout as wait } from 'node:timers/promises'
import { type AnswerPlan, cutTo, embed, type ModelQuestion, piecesOf, replyTo } from './answers.ts'

// biome-ignore lint/suspicious/noExplicitAny: bodies come from any client and are only read loosely
type Body = Record<string, any>

interface RecordedRequest {
  method: string
  path: string
  headers: IncomingMessage['headers']
  body: Body
  /** How it ended: the client may leave before the answer is complete. */
  outcome: 'open' | 'answered' | 'left'
}

export interface ModelServer {
  url: string
  /** Oldest first. */
  requests: RecordedRequest[]
  /** How the next requests to a path are answered, one plan each. */
  plan(path: string, ...plans: AnswerPlan[]): void
  /** How requests to a path are answered from now on when they have no plan of their own. */
  planAlways(path: string, plan: AnswerPlan): void
  close(): Promise<void>
}

const MODELS = ['gemma4:e4b', 'embeddinggemma:latest', 'nomic-embed-text:latest']
const NANOSECONDS = 1_000_000

/** A local model server, the cloud's model proxy and a self-hosted server, all on one loopback port. */
export async function startModelServer(port = 0, installed = MODELS): Promise<ModelServer> {
  const requests: RecordedRequest[] = []
  const queued = new Map<string, AnswerPlan[]>()
  const standing = new Map<string, AnswerPlan>()
  const models = new Set(installed)

  const server = createServer(async (request, response) => {
    const path = new URL(request.url ?? '/', 'http://model-server').pathname
    const body = await readBody(request)
    if (path.startsWith('/control/')) return control(path, body, response)

    const { method = 'GET', headers } = request
    const record: RecordedRequest = { method, path, headers, body, outcome: 'open' }
    requests.push(record)
    response.on('close', () => {
      record.outcome = response.writableFinished ? 'answered' : 'left'
    })
    const plan = { ...(queued.get(path)?.shift() ?? standing.get(path)) }
    if (plan.hang) return
    await wait(plan.firstTokenDelayMs ?? 0)
    if (plan.heldFrom === undefined) await plan.after
    if (plan.status && plan.status !== 200) {
      response.writeHead(plan.status, plan.headers).end(replyTo({ model: '', system: '', text: '' }, plan))
      return
    }
    await answer({ path, body, headers, response, plan, models })
  })

  const plan: ModelServer['plan'] = (path, ...plans) => {
    queued.set(path, [...(queued.get(path) ?? []), ...plans])
  }
  const planAlways: ModelServer['planAlways'] = (path, always) => void standing.set(path, always)

  /** The same controls for a program that runs the server as a process of its own. */
  function control(path: string, body: Body, response: ServerResponse): void {
    if (path === '/control/plan') plan(body.path, ...body.plans)
    if (path === '/control/plan-always') planAlways(body.path, body.plan)
    sendJson(response, path === '/control/requests' ? requests : {})
  }

  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    plan,
    planAlways,
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
}

interface Exchange {
  path: string
  body: Body
  headers: IncomingMessage['headers']
  response: ServerResponse
  plan: AnswerPlan
  models: Set<string>
}

async function answer(exchange: Exchange): Promise<void> {
  const { path, body, headers, response, plan, models } = exchange
  const isSignedIn = /^Bearer \S/.test(headers.authorization ?? '')
  const question = questionOf(body)
  if (plan.hang && ['/api/version', '/api/tags'].includes(path)) return
  switch (path) {
    case '/api/version':
      return sendJson(response, { version: '0.0.0-stand-in' })
    case '/api/tags':
      return sendJson(response, { models: Array.from(models, describeModel) })
    case '/api/pull':
      models.add(body.model)
      return sendLines(exchange, pullLines(), { status: 'success' })
    case '/api/embed': {
      const texts: string[] = [body.input].flat()
      return sendJson(response, { model: body.model, embeddings: texts.map((text) => embed(text)) })
    }
    case '/api/generate':
    case '/api/chat': {
      if (body.prompt === undefined && body.messages === undefined) {
        return sendJson(response, { model: body.model, response: '', done: true, done_reason: 'unload' })
      }
      const isChat = path === '/api/chat'
      const { text: reply, isCut } = cutTo(replyTo(question, plan), body.options?.num_predict)
      plan.isCut ||= isCut
      if (body.stream === false)
        return sendJson(response, { ...ollamaPiece(reply, isChat), ...lastFrame(body.model, plan) })
      const frames = piecesOf(reply).map((piece) => ({ ...ollamaPiece(piece, isChat), done: false }))
      return sendLines(exchange, frames, { ...ollamaPiece('', isChat), ...lastFrame(body.model, plan) })
    }
    case '/functions/v1/llm-proxy': {
      if (!isSignedIn) return sendJson(response, { error: 'Unauthorized' }, 401)
      const { text: reply, isCut } = cutTo(replyTo(question, plan), body.max_tokens)
      plan.isCut ||= isCut
      if (!body.stream) {
        const stopReason = plan.isCut ? 'max_tokens' : 'end_turn'
        return sendJson(response, { content: [{ type: 'text', text: reply }], stop_reason: stopReason })
      }
      const events = piecesOf(reply).map((text) => ({
        type: 'content_block_delta',
        delta: { type: 'text_delta', text },
      }))
      return sendLines(exchange, events, { type: 'message_stop' }, 'data: ')
    }
    case '/api/llm/generate':
    case '/api/llm/chat':
      if (!isSignedIn) return sendJson(response, {}, 401)
      return sendJson(response, { text: replyTo(question, plan) })
    case '/api/auth/register':
    case '/api/auth/login':
      return sendJson(response, { token: `token-of-${body.email}`, email: body.email })
    default:
      return sendJson(response, { error: `no such path: ${path}` }, 404)
  }
}

function questionOf(body: Body): ModelQuestion {
  const messages: { role: string; content: string }[] = body.messages ?? []
  const systemMessage = messages.find(({ role }) => role === 'system')?.content
  return {
    model: body.model ?? '',
    system: body.system ?? body.systemPrompt ?? systemMessage ?? '',
    text: body.prompt ?? messages.at(-1)?.content ?? '',
  }
}

function ollamaPiece(text: string, isChat: boolean): object {
  return isChat ? { message: { role: 'assistant', content: text } } : { response: text }
}

function lastFrame(model: string, { isCut }: AnswerPlan): object {
  return {
    model,
    done: true,
    done_reason: isCut ? 'length' : 'stop',
    prompt_eval_count: 12,
    prompt_eval_duration: 3 * NANOSECONDS,
    eval_count: 34,
    eval_duration: 5 * NANOSECONDS,
    total_duration: 8 * NANOSECONDS,
  }
}

function describeModel(name: string): object {
  const details = { parameter_size: '8.0B', quantization_level: 'Q4_K_M' }
  return { name, model: name, size: 9_608_350_718, modified_at: '2026-01-01T00:00:00Z', details }
}

function pullLines(): object[] {
  const layer = { status: 'pulling layer', digest: 'sha256:0', total: 100 }
  const progress = [0, 29, 100].map((completed) => ({ ...layer, completed }))
  return [{ status: 'pulling manifest' }, ...progress]
}

/** Streams one JSON object a line, with the faults that the plan asks for. */
async function sendLines({ response, plan }: Exchange, pieces: object[], last?: object, prefix = ''): Promise<void> {
  const write = async (value: object) => {
    const bytes = Buffer.from(`${prefix}${JSON.stringify(value)}\n${prefix && '\n'}`)
    const size = plan.chunkBytes ?? bytes.length
    for (let start = 0; start < bytes.length; start += size) {
      response.write(bytes.subarray(start, start + size))
      // Separate turns keep the system from joining the chunks again.
      if (size < bytes.length) await nextTurn()
    }
  }
  response.writeHead(200, { 'Content-Type': prefix ? 'text/event-stream' : 'application/x-ndjson' })
  response.flushHeaders()
  for (const [index, piece] of pieces.entries()) {
    if (index === plan.heldFrom) await plan.after
    if (response.destroyed) return
    if (index === plan.errorAfter) {
      const failure = { type: 'overloaded_error', message: 'the model failed' }
      await write(prefix ? { type: 'error', error: failure } : { error: failure.message })
      response.end()
      return
    }
    await write(piece)
    if (plan.tokenDelayMs) await wait(plan.tokenDelayMs)
  }
  if (last && !plan.omitLastFrame) await write(last)
  response.end()
}

function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}

async function readBody(request: IncomingMessage): Promise<Body> {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8') || '{}')
  } catch {
    return {}
  }
}
