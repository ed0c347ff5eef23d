import { setTimeout as pause } from 'node:timers/promises'
import type { Backend } from '../../../../outside/cloud/backend.ts'
import { type Copy, withCopies } from './copies.ts'
import type { CopyState } from './copy.ts'
import { findLosses, findLostRecordings } from './losses.ts'

interface Trial {
  seed: number
  copies: number
  steps: number
}

export type Chance = () => number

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
  return withCopies(count, async (backend, copies) => {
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
  })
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
    else if (kind < 0.4) {
      // Each copy another field of what is probably the same entry.
      const first = Math.floor(chance() * 3)
      await Promise.all(copies.map((copy, index) => copy.ask('editNewest', `at once ${step} ${index}`, first + index)))
    } else await copy.ask('act', [chance(), chance(), chance()], `text${step}`)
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

/** The same numbers from 0 to 1 for the same seed. */
export function randomNumbers(seed: number): Chance {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
