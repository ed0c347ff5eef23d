import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { fileURLToPath } from 'node:url'
import { type Backend, startBackend } from '../../../../outside/cloud/backend.ts'
import { makeCertificate } from '../../../../outside/cloud/certificate.ts'
import type { Commands, CopyAnswer, CopySetup, CopyState } from './copy.ts'
import { findLosses, findLostRecordings } from './losses.ts'

interface Trial {
  seed: number
  copies: number
  steps: number
}

type Chance = () => number

/** The server's minutes pass in seconds, so that readings begin after rows that were already seen. */
const CLOCK_SPEED = 300
const HOUR = 3_600_000
/** A computer that starts another system now and then takes its local time for that of the world. */
const MOST_HOURS_OFF = 12
const ROUNDS_TO_HEAL = 40

/**
 * Copies of the program on one account are used at random, with wrong clocks and over a network that is cut, slow
 * and failing; they are killed and started again, signed out and in. Answers what is wrong once all has healed:
 * nothing, if all is well.
 */
export async function tryManyCopies({ seed, copies: count, steps }: Trial): Promise<string[]> {
  const chance = randomNumbers(seed)
  const certificate = makeCertificate()
  setDefaultCACertificates([...getCACertificates(), certificate.cert])
  const backend = await startBackend({ clockSpeed: CLOCK_SPEED, certificate })
  const folder = mkdtempSync(join(tmpdir(), 'vyra-copies-'))
  writeFileSync(join(folder, 'certificate'), certificate.cert)
  const copies = Array.from({ length: count }, (_, number) => new Copy(backend, folder, String(number)))
  try {
    await Promise.all(
      copies.map(async (copy) => {
        await copy.start(wrongClock(chance))
        await copy.ask('signIn')
      }),
    )
    await workAtRandom(backend, copies, steps, chance)
    backend.fault = undefined
    backend.rowCap = Number.POSITIVE_INFINITY
    const states = await heal(copies)
    return [...findLosses(states), ...(await findLostRecordings(backend, states))]
  } finally {
    await Promise.all(copies.map((copy) => copy.stop()))
    await backend.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function workAtRandom(backend: Backend, copies: Copy[], steps: number, chance: Chance): Promise<void> {
  let trouble = 0
  let edits = 0
  const anyCopy = () => copies[Math.floor(chance() * copies.length)] as Copy
  backend.fault = ({ method, path }) => {
    if (method === 'POST' && path.endsWith('/history') && chance() < 0.3) {
      anyCopy()
        .ask('editNewest', `again${edits++}`)
        .catch(() => {})
    }
    if (chance() > trouble) return { delayMs: chance() * 8 }
    const kind = chance()
    if (kind < 0.3) return { cut: 'before' }
    if (kind < 0.6) return { cut: 'after' }
    return kind < 0.9 ? { status: [503, 429, 408, 401][Math.floor(chance() * 4)] } : { delayMs: 20 }
  }
  for (let step = 0; step < steps; step++) {
    const copy = anyCopy()
    const kind = chance()
    if (kind < 0.1) {
      trouble = chance() < 0.5 ? 0 : chance()
      backend.rowCap = chance() < 0.5 ? 1 + Math.floor(chance() * 5) : Number.POSITIVE_INFINITY
    } else if (kind < 0.2) void copy.ask('syncNow').catch(() => {})
    else if (kind < 0.22) await copy.ask('moveClock', wrongClock(chance))
    else if (kind < 0.24) await copy.startAgain(wrongClock(chance))
    else if (kind < 0.25) await copy.ask('signOut')
    else if (kind < 0.3) await copy.ask('signIn')
    else await copy.ask('act', [chance(), chance(), chance()], `text${step}`)
    await pause(chance() * 40)
  }
}

function wrongClock(chance: Chance): number {
  return Math.round((2 * chance() - 1) * MOST_HOURS_OFF * HOUR)
}

async function heal(copies: Copy[]): Promise<CopyState[]> {
  let states: CopyState[] = []
  for (let round = 0; round < ROUNDS_TO_HEAL; round++) {
    for (const copy of copies) {
      await copy.ask('signIn')
      // Whatever waits for another try has its turn.
      await copy.ask('moveClock', HOUR)
      await copy.ask('syncNow')
    }
    const before = JSON.stringify(states)
    states = []
    for (const copy of copies) states.push(await copy.ask('state'))
    const isSettled = states.every(({ waiting, rows }) => waiting === 0 && rows.account?.[0] === 'true')
    if (isSettled && JSON.stringify(states) === before) break
  }
  return states
}

type Answers = { [Name in keyof Commands]: Awaited<ReturnType<Commands[Name]>> }

/** In a process of its own, which can be killed. */
class Copy {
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

  async stop(): Promise<void> {
    const child = this.#child
    if (!child || child.exitCode !== null || child.signalCode !== null) return
    child.kill('SIGKILL')
    await once(child, 'exit')
  }
}

/** The same numbers from 0 to 1 for the same seed. */
function randomNumbers(seed: number): Chance {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
