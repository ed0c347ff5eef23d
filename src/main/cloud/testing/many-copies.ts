import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Backend, startBackend } from '../../../../outside/cloud/backend.ts'
import type { Commands, CopyAnswer, CopySetup, CopyState } from './copy.ts'

interface Copy {
  ask<Name extends keyof Commands>(
    name: Name,
    ...values: Parameters<Commands[Name]>
  ): Promise<Awaited<ReturnType<Commands[Name]>>>
  stop(): Promise<unknown>
}

interface Trial {
  seed: number
  copies: number
  steps: number
}

/** The server's minutes pass in seconds, so that readings begin after rows that were already seen. */
const CLOCK_SPEED = 300
const HOURS = 3_600_000
const ROUNDS_TO_HEAL = 12

/**
 * Copies of the program on one account edit at random over a network that is cut, slow and failing. Answers
 * what is wrong once it has healed: nothing, if all is well.
 */
export async function tryManyCopies({ seed, copies: count, steps }: Trial): Promise<string[]> {
  const chance = randomNumbers(seed)
  const backend = await startBackend({ clockSpeed: CLOCK_SPEED })
  const folder = mkdtempSync(join(tmpdir(), 'vyra-copies-'))
  const copies: Copy[] = []
  try {
    const { access_token: accessToken, user } = await backend.accounts.signIn('ann@example.com')
    for (let number = 0; number < count; number++) {
      const dataFolder = join(folder, String(number))
      copies.push(await startCopy({ dataFolder, url: backend.url, userId: user.id, accessToken }))
    }
    await editAtRandom(backend, copies, steps, chance)
    backend.fault = undefined
    backend.rowCap = Number.POSITIVE_INFINITY
    return findLosses(await heal(copies))
  } finally {
    await Promise.all(copies.map((copy) => copy.stop()))
    await backend.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

async function editAtRandom(backend: Backend, copies: Copy[], steps: number, chance: () => number): Promise<void> {
  const running = new Set<Promise<unknown>>()
  let trouble = 0
  backend.fault = () => {
    if (chance() > trouble) return { delayMs: chance() * 8 }
    const kind = chance()
    if (kind < 0.3) return { cut: 'before' }
    if (kind < 0.6) return { cut: 'after' }
    return kind < 0.8 ? { status: 503 } : { delayMs: 20 }
  }
  for (let step = 0; step < steps; step++) {
    const copy = copies[Math.floor(chance() * copies.length)]
    const kind = chance()
    if (kind < 0.1) {
      trouble = chance() < 0.5 ? 0 : chance()
      backend.rowCap = chance() < 0.5 ? 1 + Math.floor(chance() * 5) : Number.POSITIVE_INFINITY
    } else if (kind < 0.35) {
      const run = (['runFullSync', 'flush', 'pull'] as const)[Math.floor(chance() * 3)] ?? 'pull'
      const syncing = copy?.ask('sync', run).catch(ignoreFailedRun)
      if (syncing) running.add(syncing.finally(() => running.delete(syncing)))
      if (chance() < 0.4) await syncing
    } else if (kind < 0.4) await copy?.ask('advance', 10_000 * chance())
    else await copy?.ask('act', [chance(), chance(), chance()], `text${step}`)
  }
  await Promise.all(running)
}

/** The first comparison with the server ends with the failure of its first request. */
function ignoreFailedRun(thrown: unknown): void {
  if (!/SyncRemoteError/.test(String(thrown))) throw thrown
}

async function heal(copies: Copy[]): Promise<CopyState[]> {
  let states: CopyState[] = []
  for (const copy of copies) await copy.ask('rest')
  for (let round = 0; round < ROUNDS_TO_HEAL; round++) {
    for (const copy of copies) {
      await copy.ask('advance', HOURS)
      await copy.ask('sync', 'runFullSync')
    }
    const before = JSON.stringify(states)
    states = await Promise.all(copies.map((copy) => copy.ask('state')))
    if (JSON.stringify(states) === before && states.every(({ waiting }) => waiting === 0)) break
  }
  return states
}

function findLosses([first, ...others]: CopyState[]): string[] {
  const losses: string[] = []
  if (!first) return ['There is no copy']
  for (const [index, other] of others.entries()) {
    for (const [kind, rows] of Object.entries(other.rows)) {
      const here = first.rows[kind] ?? []
      for (const row of rows) if (!here.includes(row)) losses.push(`${kind}: only copy ${index + 1} has "${row}"`)
      for (const row of here) if (!rows.includes(row)) losses.push(`${kind}: copy ${index + 1} lacks "${row}"`)
    }
  }
  for (const [index, { waiting }] of [first, ...others].entries()) {
    if (waiting > 0) losses.push(`Copy ${index} still has ${waiting} change(s) to send`)
  }

  /** What each copy did last to a row; any of them may have won. */
  const last = new Map<string, Set<string | null>>()
  for (const { edits: own } of [first, ...others]) {
    for (const [key, text] of new Map(own.map(({ entity, id, text }) => [`${entity} ${id}`, text]))) {
      last.set(key, (last.get(key) ?? new Set()).add(text))
    }
  }
  for (const [key, texts] of last) {
    const [entity = '', id = ''] = key.split(' ')
    const row = first.rows[entity]?.find((row) => row.startsWith(id))
    const text = row?.slice(id.length + 1) ?? null
    if (!texts.has(text)) losses.push(`${key} ended as ${text}, but was last edited to ${[...texts].join(' or ')}`)
  }
  return losses
}

/** A process each: native code that fails because its thread is being ended would take the whole trial with it. */
async function startCopy(setup: CopySetup): Promise<Copy> {
  const child = fork(fileURLToPath(new URL('copy.mjs', import.meta.url)), [JSON.stringify(setup)], {
    execArgv: [],
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const ended = once(child, 'exit')
  let count = 0
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  const begun = Promise.withResolvers<unknown>()
  waiting.set(0, begun)
  child.on('message', ({ number, answer, error }: CopyAnswer) => {
    const asked = waiting.get(number)
    waiting.delete(number)
    if (error === undefined) asked?.resolve(answer)
    else asked?.reject(new Error(error))
  })
  child.on('exit', (code, signal) => {
    for (const asked of waiting.values()) asked.reject(new Error(`A copy ended early: ${signal ?? code}`))
  })
  await begun.promise
  return {
    ask(name, ...values) {
      const asked = Promise.withResolvers<unknown>()
      waiting.set(++count, asked)
      child.send({ number: count, name, values })
      return asked.promise as ReturnType<Copy['ask']> as never
    },
    async stop() {
      child.kill('SIGKILL')
      await ended
    },
  }
}

/** The same numbers from 0 to 1 for the same seed. */
function randomNumbers(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
