import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'

interface SpeechRequest {
  service: string
  path: string
  authorization: string | undefined
  headers: IncomingHttpHeaders
  body: string
  /** A form's fields in order: texts with their values, files with name, type and size. */
  fields: [name: string, value: string][]
}

interface Answer {
  status?: number
  body: unknown
}

/** The speech services on one loopback port, each below a path of its own name. A request gets the next of `answers`. */
export async function startSpeechServices() {
  const requests: SpeechRequest[] = []
  const answers: Answer[] = []
  const server = createServer(async (request, reply) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const bytes = Buffer.concat(chunks)
    const { headers, url = '' } = request
    const [, service = '', path = ''] = /^\/([\w-]+)(.*)$/.exec(url) ?? []
    const isForm = headers['content-type']?.startsWith('multipart/')
    const form = isForm
      ? await new Response(bytes, { headers: { 'content-type': `${headers['content-type']}` } }).formData()
      : []
    const fields = [...form].map(([name, value]): [string, string] => [
      name,
      typeof value === 'string' ? value : `${value.name} ${value.type} ${value.size}`,
    ])
    const { authorization } = headers
    requests.push({ service, path, authorization, headers, body: bytes.toString('latin1'), fields })
    const { status = 200, body } = answers.shift() ?? { status: 500, body: 'nothing left to answer' }
    reply.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    answers,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

export type SpeechServices = Awaited<ReturnType<typeof startSpeechServices>>
