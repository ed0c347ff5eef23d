import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { toneEmbedding, toneSegmentation } from './speakers/tone-models.ts'
import { writeRandomModel } from './whisper/random-model.ts'

export interface ModelHome {
  /** For SPEECH_MODELS_URL. */
  address: string
  /** The file that every Whisper model is there. */
  model: Buffer
  /** What happens to the next transfers. */
  troubles: ('break' | 'damage' | 'page')[]
  /** Where the transfers so far began. */
  starts: number[]
  /** What transfers wait for halfway. */
  mayGoOn: Promise<unknown>
  stop(): void
}

/** For tests: the public home of the models on this machine, with a model that has learnt nothing. */
export async function startModelHome(): Promise<ModelHome> {
  const folder = mkdtempSync(join(tmpdir(), 'model-home-'))
  writeRandomModel(join(folder, 'model.bin'))
  const model = readFileSync(join(folder, 'model.bin'))
  rmSync(folder, { recursive: true })

  const server = createServer(({ url = '', headers }, reply) => {
    const file = url.endsWith('.bin') ? model : url.includes('segmentation') ? toneSegmentation() : toneEmbedding()
    if (url.includes('/raw/')) {
      const sha256 = createHash('sha256').update(file).digest('hex')
      reply.end(`version 1\noid sha256:${sha256}\nsize ${file.length}\n`)
      return
    }
    const trouble = home.troubles.shift()
    if (trouble === 'page') {
      reply.writeHead(200, { 'Content-Type': 'text/html' }).end('<p>Welcome to the hotel')
      return
    }
    const start = Number(/\d+/.exec(headers.range ?? '')?.[0] ?? 0)
    home.starts.push(start)
    reply.writeHead(start ? 206 : 200, {
      'Content-Length': file.length - start,
      ...(start && { 'Content-Range': `bytes ${start}-${file.length - 1}/${file.length}` }),
    })
    const rest = trouble === 'damage' ? Buffer.alloc(file.length - start) : file.subarray(start)
    const half = Math.floor(rest.length / 2)
    reply.write(rest.subarray(0, half), () => {
      if (trouble === 'break') reply.destroy()
      else void home.mayGoOn.then(() => reply.end(rest.subarray(half)))
    })
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')

  const home: ModelHome = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    model,
    troubles: [],
    starts: [],
    mayGoOn: Promise.resolve(),
    stop: () => server.close(),
  }
  return home
}
