import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { fileURLToPath } from 'node:url'
import { type Backend, startBackend } from '../../../../outside/cloud/backend.ts'
import { makeCertificate } from '../../../../outside/cloud/certificate.ts'
import type { Commands, CopyAnswer, CopySetup } from './copy.ts'

/** The server's minutes pass in seconds, so that readings begin after rows that were already seen. */
const CLOCK_SPEED = 300

/** Copies of the program on one account, of which none runs yet. They end with the work. */
export async function withCopies<Result>(
  count: number,
  work: (backend: Backend, copies: Copy[]) => Promise<Result>,
): Promise<Result> {
  const certificate = makeCertificate()
  setDefaultCACertificates([...getCACertificates(), certificate.cert])
  const backend = await startBackend({ clockSpeed: CLOCK_SPEED, certificate })
  const folder = mkdtempSync(join(tmpdir(), 'vyra-copies-'))
  writeFileSync(join(folder, 'certificate'), certificate.cert)
  const copies = Array.from({ length: count }, (_, number) => new Copy(backend, folder, String(number)))
  try {
    return await work(backend, copies)
  } finally {
    await Promise.all(copies.map((copy) => copy.stop()))
    await backend.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

type Answers = { [Name in keyof Commands]: Awaited<ReturnType<Commands[Name]>> }

/** In a process of its own, which can be killed. */
export class Copy {
  readonly #backend: Backend
  readonly #folder: string
  readonly #name: string
  #child: ReturnType<typeof fork> | undefined
  #count = 0
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>()

  constructor(backend: Backend, folder: string, name: string) {
    this.#backend = backend
    this.#folder = folder
    this.#name = name
  }

  async start(clockOffset: number): Promise<void> {
    const setup: CopySetup = { dataFolder: join(this.#folder, this.#name), clockOffset }
    const child = fork(fileURLToPath(new URL('copy.mjs', import.meta.url)), [JSON.stringify(setup)], {
      execArgv: [],
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      env: {
        ...process.env,
        // Each start would else take a second of the processor.
        NODE_COMPILE_CACHE: fileURLToPath(new URL('../../../../node_modules/.cache/copies', import.meta.url)),
        SUPABASE_URL: this.#backend.url,
        SUPABASE_ANON_KEY: 'key',
        NODE_EXTRA_CA_CERTS: join(this.#folder, 'certificate'),
      },
    })
    this.#child = child
    child.on('message', ({ number, answer, error }: CopyAnswer) => {
      const asked = this.#waiting.get(number)
      this.#waiting.delete(number)
      if (error === undefined) asked?.resolve(answer)
      else asked?.reject(new Error(error))
    })
    child.on('exit', (code, signal) => {
      for (const asked of this.#waiting.values()) asked.reject(new Error(`A copy ended early: ${signal ?? code}`))
      this.#waiting.clear()
    })
    const begun = Promise.withResolvers<unknown>()
    this.#waiting.set(0, begun)
    await begun.promise
  }

  ask<Name extends keyof Commands>(name: Name, ...values: Parameters<Commands[Name]>): Promise<Answers[Name]> {
    const asked = Promise.withResolvers<unknown>()
    this.#waiting.set(++this.#count, asked)
    this.#child?.send({ number: this.#count, name, values })
    return asked.promise as Promise<Answers[Name]>
  }

  async startAgain(clockOffset: number): Promise<void> {
    const ended = this.#child && once(this.#child, 'exit')
    this.ask('die').catch(() => {})
    await ended
    await this.start(clockOffset)
  }

  async quit(): Promise<void> {
    const ended = this.#child && once(this.#child, 'exit')
    this.#child?.disconnect()
    await ended
  }

  async stop(): Promise<void> {
    const child = this.#child
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    child.kill('SIGKILL')
    await once(child, 'exit')
  }
}
